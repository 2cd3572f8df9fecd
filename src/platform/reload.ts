/** Restarts the app at its first screen. Everything in its memory is lost. */
export const reloadApp = () => location.replace('/')
