/** The outlines that `public/index.html` shows until the app has drawn its first screen. */
export const removeFirstFrame = (): void => document.querySelector('#frame')?.remove()
