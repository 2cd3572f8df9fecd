import { CHUNK_SECONDS, chunksIn } from './chunks.ts'

/* Which chunks of a track to transcribe around the listening position. */

const SAVED_BEHIND_CHUNKS = 10
const SAVED_AHEAD_CHUNKS = 20
const SAVED_PAGE_CHUNKS = 20

export type ChunkRange = { first: number; last: number }

export const chunkAt = (seconds: number, duration = Infinity): number =>
  Math.min(Math.floor(Math.max(0, seconds) / CHUNK_SECONDS), chunksIn(duration) - 1)

export const secondsOf = ({ first, last }: ChunkRange) => ({
  from: first * CHUNK_SECONDS,
  to: (last + 1) * CHUNK_SECONDS,
})

const windowOf =
  (offsets: number[]) =>
  (seconds: number, duration: number): number[] =>
    offsets
      .map((offset) => chunkAt(seconds, duration) + offset)
      .filter((chunk) => chunk >= 0 && chunk < chunksIn(duration))

/** In the order in which to transcribe them. */
export const liveWindowChunks = windowOf([0, 1, -1, 2])
/** A stream is never fetched before the listening position, nor more than two minutes ahead. */
export const streamedWindowChunks = windowOf([0, 1, 2])

export function savedRangeAround(seconds: number, duration: number): ChunkRange | null {
  const chunk = chunkAt(seconds, duration)
  return chunk < 0
    ? null
    : {
        first: Math.max(0, chunk - SAVED_BEHIND_CHUNKS),
        last: Math.min(chunksIn(duration) - 1, chunk + SAVED_AHEAD_CHUNKS),
      }
}

export function nextSavedPage(
  { first, last }: ChunkRange,
  direction: 'before' | 'after',
  duration: number,
): ChunkRange | null {
  const page =
    direction === 'before'
      ? { first: Math.max(0, first - SAVED_PAGE_CHUNKS), last: first - 1 }
      : { first: last + 1, last: Math.min(chunksIn(duration) - 1, last + SAVED_PAGE_CHUNKS) }
  return page.first <= page.last ? page : null
}
