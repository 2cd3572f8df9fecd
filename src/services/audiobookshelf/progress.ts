import { noop } from 'es-toolkit/function'
import { clamp, round } from 'es-toolkit/math'
import { getPodcast } from '#app/features/podcasts/queries.ts'
import { heldShare, placeInFiles } from '#app/features/positions/server-sync/older-download.ts'
import type { ProgressSource } from '#app/features/positions/server-sync/progress-source.ts'
import type { SyncPlace } from '#app/features/positions/server-sync/server-rules.ts'
import { getTotalDuration } from '#app/lib/publication/locator-fractions.ts'
import { ownManifest } from '#app/lib/publication/toc.ts'
import { clockLeadOf } from '#app/lib/time/server-clocks.ts'
import { findAbsAuth } from './auth.ts'
import { absGetProgress, absUpdateProgress } from './client.ts'
import type { AbsProgress } from './records.ts'
import { synthesizeAbsManifest } from './stream.ts'

type CopyKind = 'text' | 'audio'

const FINISHED_FRACTION = 0.985

function audioFraction({ duration, currentTime, progress }: AbsProgress, localSeconds: number) {
  const seconds = duration && duration > 0 ? duration : localSeconds
  return seconds > 0 && typeof currentTime === 'number' ? currentTime / seconds : progress
}

export function absPlaceFromProgress(
  record: AbsProgress,
  kind: CopyKind,
  localSeconds: number,
): SyncPlace | null {
  if (record.episodeId || !record.lastUpdate) return null
  const finished = record.isFinished === true
  const fraction = (kind === 'text' ? record.ebookProgress : audioFraction(record, localSeconds)) ?? NaN
  if (Number.isFinite(fraction)) return { fraction: clamp(fraction, 0, 1), at: record.lastUpdate, finished }
  return finished ? { fraction: 1, at: record.lastUpdate, finished } : null
}

/**
 * Never sends `isFinished: false` with a position in the audio: the server would reset a finished item to 0 and ignore
 * `progress`. Without the field, it reopens the item at the sent time.
 */
function absUpdateBody(
  fraction: number,
  kind: CopyKind,
  localSeconds: number,
  lastUpdate: number,
): AbsProgress {
  const progress = clamp(fraction, 0, 1)
  const isFinished = progress >= FINISHED_FRACTION
  if (kind === 'text') return { ebookProgress: progress, isFinished, lastUpdate }
  return {
    ...(localSeconds > 0 && { currentTime: round(progress * localSeconds, 3), duration: localSeconds }),
    progress,
    ...(isFinished && { isFinished }),
    lastUpdate,
  }
}

/** The server stores progress per episode, and refuses a position for a whole show. */
const NO_PLACE = { read: async () => null, write: async () => false }

export const absProgress: ProgressSource = async ({ bookUuid, server, serverBookUuid: itemId, book }) => {
  const auth = await findAbsAuth(server)
  if (!auth) return null
  if (await getPodcast(bookUuid)) return NO_PLACE

  async function describeCopy(): Promise<{ kind: CopyKind; seconds: number; share: number }> {
    const row = await book()
    const files = ownManifest(row, 'audio')?.readingOrder
    const listed = row.audiobook?.durationSeconds ?? 0
    const share = heldShare(files, listed)
    // A book that was never opened has no manifest, and the server ignores `progress` without a time
    const seconds = share < 1 ? listed : getTotalDuration(files) || listed
    return { kind: row.audiobook ? 'audio' : 'text', seconds, share }
  }
  return {
    async read() {
      const record = await absGetProgress({ ...auth, itemId })
      // A position can only be applied to known tracks, which may not be stored yet when a book is first opened
      if (record) await synthesizeAbsManifest(bookUuid, false).catch(noop)
      const { kind, seconds, share } = await describeCopy()
      const place = record && absPlaceFromProgress(record, kind, seconds)
      return place && { ...placeInFiles(place, share), at: place.at - clockLeadOf(auth.baseUrl) }
    },
    async write({ fraction, at }) {
      const { kind, seconds, share } = await describeCopy()
      const progress = absUpdateBody(fraction * share, kind, seconds, at + clockLeadOf(auth.baseUrl))
      await absUpdateProgress({ ...auth, itemId, progress })
      return true
    },
  }
}
