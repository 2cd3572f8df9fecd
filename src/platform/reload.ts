/** Starts the app anew, at its first screen: all that it held in memory is gone. */
export const reloadApp = () => location.replace('/')
