import { logger } from '#app/core/logging/logger.ts'
import { nativePlayer } from '#app/core/native/native-player.ts'
import type { AudioTrack } from '#app/lib/publication/manifests.ts'
import type { PlexPlayState } from './account/client.ts'
import { findPlexBook, readAudiobookRow } from './stream.ts'

/* Reports to the server what is playing, for its own "now playing" and "continue listening". */

const MAX_FAILURES = 5
const BACKOFF_BASE_MS = 2000

/** Reset for each opened book. */
export type TimelineBackoff = { failures: number; quietUntil: number }

/**
 * Returns the key of the playing track. If the book was downloaded while it is streamed, its hrefs differ from the
 * player's, but the order is the same.
 */
function playingTrackKey(readingOrder: readonly AudioTrack[], relativeUri: string, index: number) {
  const item =
    readingOrder.find(({ href }) => href === relativeUri) ??
    readingOrder.find(({ href }) => href.includes(relativeUri) || relativeUri.includes(href)) ??
    readingOrder[index]
  return item?.ratingKey
}

async function describePlayback(bookUuid: string, trackIndex: number) {
  const [book, position, track] = await Promise.all([
    findPlexBook(bookUuid),
    nativePlayer.getPosition(),
    nativePlayer.getCurrentTrack(),
  ])
  // While a book opens, the player may still have the previous one
  if (!book || track?.bookUuid !== bookUuid || !Number.isFinite(position)) return null
  const readingOrder = (await readAudiobookRow(bookUuid))?.manifest?.readingOrder ?? []
  return {
    client: book.client,
    key: playingTrackKey(readingOrder, track.relativeUri, trackIndex) ?? book.ratingKey,
    time: Math.round(position * 1000),
    duration: Math.round((track.duration || 0) * 1000),
  }
}

/** Never rejects. */
export async function reportTimeline(
  { bookUuid, trackIndex, state }: { bookUuid: string; trackIndex: number; state: PlexPlayState },
  backoff: TimelineBackoff,
): Promise<void> {
  if (backoff.failures >= MAX_FAILURES || Date.now() < backoff.quietUntil) return
  const playback = await describePlayback(bookUuid, trackIndex).catch(() => null)
  if (!playback) return
  try {
    await playback.client.reportPlaybackProgress(playback.key, state, playback.time, playback.duration)
    Object.assign(backoff, { failures: 0, quietUntil: 0 })
  } catch (error) {
    const waitMs = BACKOFF_BASE_MS * 2 ** backoff.failures++
    backoff.quietUntil = Date.now() + waitMs
    logger.warn(
      backoff.failures < MAX_FAILURES
        ? `Plex progress report failed (attempt ${backoff.failures}/${MAX_FAILURES}), retrying in ${waitMs}ms`
        : 'Plex progress reporting disabled after 5 consecutive failures. Server may be unreachable. Will resume on next book open.',
      error,
    )
  }
}
