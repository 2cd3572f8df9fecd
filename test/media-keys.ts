// Runs in the page before the player, because tests can't press the real keys

declare global {
  /** The handlers of the media keys and of the system's playback controls. */
  var mediaKeys: Partial<Record<MediaSessionAction, MediaSessionActionHandler>>
}
globalThis.mediaKeys = {}

const { mediaSession } = navigator
const setActionHandler = mediaSession.setActionHandler.bind(mediaSession)
mediaSession.setActionHandler = (action, handler) => {
  setActionHandler(action, handler)
  mediaKeys[action] = handler ?? undefined
}
