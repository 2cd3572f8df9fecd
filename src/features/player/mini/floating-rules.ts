/** Why the floating bar is hidden, or "visible". */
export function miniPlayerVisibility(facts: {
  segments: readonly string[]
  bookUuid: string | null
  openBookUuid: string | null
  hasSomethingToPlay: boolean
  hasBook: boolean
  finished: boolean
}) {
  const { segments, bookUuid } = facts
  // the player's own sheets lie over the full player
  const overPlayer = segments.some(
    (segment) => segment === 'listen' || segment === 'media' || segment.startsWith('player-'),
  )
  if (overPlayer || (segments.includes('read') && bookUuid === facts.openBookUuid))
    return 'hidden:voduro_or_listen_screen'
  if (!facts.hasSomethingToPlay) return 'hidden:no_audio_track'
  if (!bookUuid) return 'hidden:no_book_uuid'
  if (!facts.hasBook) return 'hidden:no_book_data'
  return facts.finished ? 'hidden:book_finished' : 'visible'
}
