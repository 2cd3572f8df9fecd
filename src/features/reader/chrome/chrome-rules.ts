type HingeStatus = string | null | undefined
const isHingeOpen = (status: HingeStatus) => !!status && status !== 'closed'

export function duoVoduroChrome(device: {
  isDuo: boolean
  hingeStatus: HingeStatus
  barsAreVertical: boolean
  fullWidthPreference: boolean
}) {
  const duoOpen = device.isDuo && isHingeOpen(device.hingeStatus)
  return {
    duoOpen,
    sideRail: duoOpen && !device.barsAreVertical,
    fullWidth: device.barsAreVertical && device.fullWidthPreference,
  }
}

export const voduroWantsStatusBarHidden = (reader: {
  fullWidth: boolean
  visible: boolean
  menusUp: boolean
}) => reader.fullWidth && reader.visible && !reader.menusUp

/**
 * Returns the height of the bar at the bottom of the page that is shown with the menus: the seek bar, the mini player
 * or the narration's bar. Known in advance, so that the page is laid out once.
 */
export const menuBarHeight = (format: string, readaloudSeekBar: string) =>
  format === 'readaloud' && readaloudSeekBar !== 'off' ? 102 : 72

export const outerCoverWanted = (wish: {
  switchOn: boolean
  isDuo: boolean
  supported: boolean
  hingeStatus: HingeStatus
  visible: boolean
  appActive: boolean
}) =>
  wish.switchOn &&
  wish.isDuo &&
  wish.supported &&
  wish.visible &&
  wish.appActive &&
  isHingeOpen(wish.hingeStatus)

export function outerCoverContent({
  sources,
  headersFor,
  title,
  author,
}: {
  sources: readonly string[]
  headersFor: (uri: string) => Record<string, string> | undefined
  title: string
  author: string | null
}) {
  const file = sources.find((source) => source.startsWith('file:'))
  const web = file ? undefined : sources.find((source) => /^https?:/i.test(source))
  const headers = web && headersFor(web)
  return { uri: file ?? web ?? null, ...(headers && { headers }), title, author }
}

/** The audiobook that belongs beside the open ebook. One that plays for another book never does. */
export function voduroLinkedAudioUuid({
  format,
  mediaAudioBookUuid,
  syncAudioBookUuid,
  currentTrackBookUuid,
}: {
  format: string
  mediaAudioBookUuid: string | null
  syncAudioBookUuid: string | null
  currentTrackBookUuid: string | null
}): string | null {
  if (format !== 'ebook') return null
  if (!currentTrackBookUuid) return mediaAudioBookUuid
  return [mediaAudioBookUuid, syncAudioBookUuid].includes(currentTrackBookUuid) ? currentTrackBookUuid : null
}
