import type { TtsState } from '#app/features/narration/slice.ts'
import type { SpeakState } from '#app/features/narration/speak/slice.ts'
import type { AudioFormat } from '#app/features/playback/track-records.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'

export type ShownInMiniPlayer = {
  mode: 'generating' | 'narration' | 'audio'
  bookUuid: string | null
  format: AudioFormat | null
}

/**
 * A playing book is shown before one that is being recorded: recording takes an hour, and the user must be able to
 * pause.
 */
export function chooseShown({
  speak,
  track,
  generation,
}: {
  speak: Pick<SpeakState, 'status' | 'bookUuid'>
  track: Pick<PlayerTrack, 'bookUuid' | 'format'> | null
  generation: Pick<TtsState, 'phase' | 'bookUuid'>
}): ShownInMiniPlayer {
  if (speak.status !== 'idle' && speak.bookUuid)
    return { mode: 'narration', bookUuid: speak.bookUuid, format: null }
  if (track) return { mode: 'audio', bookUuid: track.bookUuid, format: track.format }
  if (generation.phase === 'generating' && generation.bookUuid)
    return { mode: 'generating', bookUuid: generation.bookUuid, format: 'readaloud' }
  return { mode: 'audio', bookUuid: null, format: null }
}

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
  // The player's own sheets are above the full player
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
