// Stands in the page before the player: no test can press the real keys

declare global {
  /** What the page does when a media key is pressed, or a button of the system's controls. */
  var mediaKeys: Partial<Record<MediaSessionAction, MediaSessionActionHandler>>
}
globalThis.mediaKeys = {}

const { mediaSession } = navigator
const setActionHandler = mediaSession.setActionHandler.bind(mediaSession)
mediaSession.setActionHandler = (action, handler) => {
  setActionHandler(action, handler)
  mediaKeys[action] = handler ?? undefined
}
