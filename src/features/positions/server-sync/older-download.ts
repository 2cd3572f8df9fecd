import { getTotalDuration, type ReadingOrder } from '#app/lib/publication/locator-fractions.ts'
import type { SyncPlace } from './server-rules.ts'

/* A server's recording can have got more files since it was downloaded here. Then its shares differ from those here. */

/** Editions differ by their pauses and credits. A server with a longer recording has got more files since the download. */
const MORE_FILES = 1.05
/** Stands for a place after the end of the files that are here, as that isn't the book's end. */
export const NEAR_END = 0.98

/** Returns how much of the server's recording, which has these seconds, the files here contain. */
export function heldShare(files: ReadingOrder, there: number): number {
  const here = getTotalDuration(files)
  const isKnown = here > 0 && files!.every(({ duration }) => duration)
  return isKnown && there > here * MORE_FILES ? here / there : 1
}
/** Converts a place in the server's recording into one in the files here. */
export function placeInFiles(place: SyncPlace, share: number): SyncPlace {
  const isHere = place.finished || place.fraction <= share
  return { ...place, fraction: isHere ? Math.min(place.fraction / share, 1) : NEAR_END }
}
