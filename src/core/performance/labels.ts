/** Turns routes, phases and counts into coarse labels that name no book, server or person. */

const routeParameter = /^\[[a-z_.]+\]$/i
/**
 * Allows no digits and at most 40 characters, which is what keeps numeric ids and UUIDs with
 * digits out of the labels.
 */
const routeWord = /^[a-z_+][a-z_.+-]{0,39}$/i

/**
 * Works on each segment by itself: 'book/42' becomes 'book/[id]', while a route pattern such as
 * 'book/[uuid]' stays as it is.
 */
export function safeRouteLabel(route: string | null | undefined): string {
  if (!route) return 'unknown'
  return route
    .split('/')
    .map((segment) => (routeParameter.test(segment) || routeWord.test(segment) ? segment : '[id]'))
    .join('/')
}

const phaseWord = /^[a-z_][A-Za-z_]*(?:[/.:-][A-Za-z_]+)*$/
const safePhaseWord = (word: string) => (word.length <= 60 && phaseWord.test(word) ? word : '[x]')

/**
 * Keeps at most four phases of six words each, which bounds the number of words. Unfit words are
 * replaced one by one: 'load 12 rows' becomes 'load [x] rows'.
 */
export function safePhaseLabel(label: string | null | undefined): string {
  if (!label) return 'unknown'
  return label
    .split(' + ')
    .slice(0, 4)
    .map((phase) => phase.split(/\s+/).filter(Boolean).slice(0, 6).map(safePhaseWord).join(' '))
    .join(' + ')
}

/** Returns the label of the first limit that the value is below, else `top`. */
export const bucketOf = (
  value: number,
  limits: readonly [below: number, label: string][],
  top: string,
): string => limits.find(([below]) => value < below)?.[1] ?? top

/**
 * NaN is below no limit, so without this `bucketOf` would put an unknown count into the top
 * bucket.
 */
const finiteOrZero = (count: number) => (Number.isFinite(count) ? count : 0)

/**
 * The upper bounds are exclusive: 9 gives '1-10', 10 gives '10-100' and 1000 gives '1k+'.
 */
export const downloadedBucket = (count: number): string =>
  bucketOf(
    finiteOrZero(count),
    [
      [1, '0'],
      [10, '1-10'],
      [100, '10-100'],
      [1000, '100-1k'],
    ],
    '1k+',
  )

export const libraryScaleBucket = (count: number): string =>
  bucketOf(
    finiteOrZero(count),
    [
      [100, '<100'],
      [1000, '100-1k'],
      [5000, '1k-5k'],
      [20_000, '5k-20k'],
    ],
    '20k+',
  )

/**
 * Fractions are rounded down and negative counts become 0: 4.9 gives '4', 7 gives '5+'.
 */
export function smallCount(count: number): string {
  const whole = Math.max(0, Math.floor(finiteOrZero(count)))
  return whole >= 5 ? '5+' : String(whole)
}

/**
 * Sorted, so the order of the input doesn't affect that of the keys: ['b', 'a', 'b'] gives a: '1',
 * b: '2'.
 */
export const serverCountsByKind = (kinds: readonly string[]): Record<string, string> =>
  Object.fromEntries(
    [...new Set(kinds)]
      .toSorted()
      .map((kind) => [kind, smallCount(kinds.filter((each) => each === kind).length)]),
  )

const playbackFormats = ['audiobook', 'readaloud', 'ebook', 'podcast'] as const
export type PerfPlayback = { kind: (typeof playbackFormats)[number] | 'none' | 'other'; playing: boolean }

/**
 * The format is ignored while nothing is loaded; an unfamiliar one becomes 'other', so its text
 * doesn't reach a report.
 */
export const playbackKind = (loaded: boolean, format: string | null | undefined): PerfPlayback['kind'] =>
  loaded ? (playbackFormats.find((known) => known === format) ?? 'other') : 'none'

/** Nearest rank; 0 for an empty list. */
export function percentile(values: readonly number[], fraction: number): number {
  // For 10 values, 0.95 gives ceil(9.5) = 10, the largest; 0.5 gives the fifth smallest. An empty
  // list gives rank 0, whose index -1 finds nothing and falls back to 0.
  const rank = Math.min(Math.max(Math.ceil(fraction * values.length), 1), values.length)
  return values.toSorted((a, b) => a - b)[rank - 1] ?? 0
}
