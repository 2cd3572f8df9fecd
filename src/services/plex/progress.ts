import { maxBy } from 'es-toolkit/array'
import { noop } from 'es-toolkit/function'
import { clamp, sumBy } from 'es-toolkit/math'
import { NEAR_END } from '#app/features/positions/server-sync/older-download.ts'
import type { ProgressSource } from '#app/features/positions/server-sync/progress-source.ts'
import type { SyncPlace } from '#app/features/positions/server-sync/server-rules.ts'
import type { AudioTrack } from '#app/lib/publication/manifests.ts'
import { clockLeadOf } from '#app/lib/time/server-clocks.ts'
import { findPlexClient } from './account/client.ts'
import type { PlexMetadata } from './account/records.ts'
import { requestAlbum } from './book-import.ts'
import { inPlayOrder } from './manifest.ts'
import { ensurePlexManifest } from './stream.ts'

const FINISHED_FRACTION = 0.999
const totalDuration = (tracks: readonly { duration?: number }[]) =>
  sumBy(tracks, ({ duration = 0 }) => duration)

/** Returns the position in the book. Plex stores one for each track, and the latest is the book's. */
export function plexPlaceFromTracks(unordered: readonly PlexMetadata[]): SyncPlace | null {
  const tracks = inPlayOrder(unordered)
  // Of tracks heard in the same second the last one, because an album that is marked as played has one time for all
  const last = maxBy(tracks.toReversed(), ({ lastViewedAt = 0 }) => lastViewedAt)
  const total = totalDuration(tracks)
  if (!last?.lastViewedAt || total <= 0) return null
  const { duration = 0, viewOffset = 0, viewCount = 0 } = last
  const heard = viewOffset > 0 ? Math.min(viewOffset, duration) : viewCount > 0 ? duration : 0
  const fraction = clamp((totalDuration(tracks.slice(0, tracks.indexOf(last))) + heard) / total, 0, 1)
  return { fraction, at: last.lastViewedAt * 1000, finished: fraction >= FINISHED_FRACTION }
}

/** An older download lacks the tracks that the album has got since. */
function fractionInFiles(
  place: SyncPlace,
  tracks: readonly PlexMetadata[],
  readingOrder: readonly AudioTrack[],
): number {
  const here = tracks.filter((track) => readingOrder.some(({ ratingKey }) => ratingKey === track.ratingKey))
  if (place.finished || !here.length || here.length === tracks.length) return place.fraction
  const placeHere = plexPlaceFromTracks(here)
  return placeHere?.at === place.at ? placeHere.fraction : NEAR_END
}

export function plexTargetAtFraction(fraction: number, readingOrder: readonly AudioTrack[]) {
  const total = totalDuration(readingOrder)
  if (total <= 0) return null
  let rest = clamp(fraction, 0, 1) * total
  for (const [at, { duration = 0, ratingKey }] of readingOrder.entries()) {
    if (rest <= duration || at === readingOrder.length - 1)
      return ratingKey ? { ratingKey, timeMs: Math.round(clamp(rest, 0, duration) * 1000) } : null
    rest -= duration
  }
  return null
}

export const plexProgress: ProgressSource = async ({ bookUuid, server, serverBookUuid: ratingKey }) => {
  const client = await findPlexClient(server)
  if (!client) return null
  const readManifest = () => ensurePlexManifest({ bookUuid, ratingKey, client })
  return {
    async read() {
      const [tracks] = await Promise.all([
        client.getAlbumTracks(ratingKey),
        requestAlbum(client, { bookUuid, ratingKey }),
      ])
      const place = plexPlaceFromTracks(tracks)
      if (!place) return null
      // A position can only be applied to known tracks, which may not be stored yet when a book is first opened
      const manifest = await readManifest().catch(noop)
      const fraction = fractionInFiles(place, tracks, manifest?.readingOrder ?? [])
      return { ...place, fraction, at: place.at - clockLeadOf(client.baseUrl) }
    },
    async write({ fraction }) {
      const target = plexTargetAtFraction(fraction, (await readManifest()).readingOrder ?? [])
      if (target) await client.setTrackProgress(target.ratingKey, target.timeMs)
      return !!target
    },
  }
}
