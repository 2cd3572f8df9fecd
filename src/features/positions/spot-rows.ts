import { compact, partition, sortBy } from 'es-toolkit/array'
import { type BookRow, getBookRow } from '#app/database/books/book-query.ts'
import type { EntrySource } from '#app/database/entries/entry-books.ts'
import { PLACEHOLDER_MAX_PROGRESSION } from '#app/database/positions/entry-positions.ts'
import { listPositionHistory } from '#app/database/positions/position-history.ts'
import { getSeedTimes } from '#app/database/positions/position-seeds.ts'
import { getPositionsForBooks, settledOrLive } from '#app/database/positions/positions.ts'
import { sourceDisplayName } from '#app/features/library/source-names.ts'
import { isSpokenAt } from '#app/lib/publication/audio-coordinates.ts'
import {
  audioSeekOf,
  findTrack,
  isAudioLocator,
  locatorFraction,
  type Resource,
  STARTED_MIN_PAGES,
} from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { type Dimension, ownManifest } from '#app/lib/publication/toc.ts'
import { formatClockTime, isDated, midnightOf, shortDate } from '#app/lib/time/days.ts'
import { describeSpot } from './spot-descriptions.ts'

const SAME_SPOT_FRACTION = 0.003
const MAX_SPOTS = 12

type SpotCandidate = {
  bookUuid: string
  locator: Locator
  at: number
  source: string | null
  /** True for what the history knows to have been read on this device. */
  wasReadHere: boolean
}
/** One line of the list of recent spots. */
export type SpotRow = {
  key: string
  title: string
  subtitle: string
  percent: number | null
  kind: Dimension
  whenLabel: string
  bookUuid: string
  locator: Locator
}

/**
 * Leaves out where the other copies were put when one was read. Devices share a place of each copy, and only its time, to
 * the millisecond, shows that they belong together.
 */
function withoutFollowers(spots: readonly SpotCandidate[]): SpotCandidate[] {
  const [read, others] = partition(spots, ({ wasReadHere }) => wasReadHere)
  for (const spot of sortBy(others, ['at'])) {
    const follows = read.some(({ bookUuid, at }) => bookUuid !== spot.bookUuid && Math.abs(at - spot.at) <= 1)
    if (!follows) read.push(spot)
  }
  return read
}

/**
 * Leaves out where the voice of a readaloud waited while a page was read: the history has the page, which tells the same
 * second.
 */
const withoutWaitingVoice = (spots: readonly SpotCandidate[]): SpotCandidate[] =>
  spots.filter(({ bookUuid, locator }) => {
    const { relativeUri, position } = audioSeekOf(locator)
    return !spots.some(
      (page) => page.bookUuid === bookUuid && isSpokenAt(page.locator, relativeUri, position),
    )
  })

/**
 * `fraction`: of the book, or of a show's episode. `file`: the one that the book has now. A download gives the tracks other
 * names than the stream has, so that an earlier spot can be in the same one.
 */
type FoundSpot = SpotCandidate & { fraction: number | null; file: Resource | undefined }
/** Whether it says only that the book was opened. In a long serial, the first chapters are as small a share. */
const isUntouched = ({ locator, fraction }: FoundSpot): boolean =>
  fraction !== null &&
  fraction < PLACEHOLDER_MAX_PROGRESSION &&
  (locator.locations?.position ?? 0) <= STARTED_MIN_PAGES
/** Another chapter is another spot, however many chapters there are. */
const repeats = (a: FoundSpot, b: FoundSpot): boolean =>
  a.bookUuid === b.bookUuid &&
  a.fraction !== null &&
  b.fraction !== null &&
  Math.abs(a.fraction - b.fraction) < SAME_SPOT_FRACTION &&
  (!a.file || !b.file || a.file === b.file || isAudioLocator(a.locator) !== isAudioLocator(b.locator))

/** Newest first, without near repeats within one copy. */
function listSpots(candidates: readonly FoundSpot[]): FoundSpot[] {
  const kept: FoundSpot[] = []
  for (const spot of candidates.toSorted((a, b) => b.at - a.at))
    if (!kept.some((other) => repeats(other, spot))) kept.push(spot)
  return kept.slice(0, MAX_SPOTS)
}

function spotWhenLabel(at: number, now: number): string {
  if (!isDated(at)) return 'Earlier'
  const time = formatClockTime(at)
  if (at >= midnightOf(now)) return `Today, ${time}`
  if (at >= midnightOf(now, 1)) return `Yesterday, ${time}`
  return `${shortDate(at, now)}, ${time}`
}

function formatWord(kind: Dimension, book: BookRow | null | undefined): string {
  if (kind === 'audio') return book?.readaloud?.audioManifest ? 'Readaloud' : 'Audiobook'
  return book?.readaloud?.epubManifest && !book.ebook?.manifest ? 'Readaloud' : 'Ebook'
}

/** The recent spots of a book and all its copies. */
export async function loadSpotRows({
  bookUuid,
  sources,
  now,
}: {
  bookUuid: string
  sources: readonly EntrySource[]
  now: number
}): Promise<SpotRow[]> {
  const uuids = [...new Set([bookUuid, ...sources.map((source) => source.bookUuid)])]
  const [history, rows, seedTimes] = await Promise.all([
    listPositionHistory(uuids),
    getPositionsForBooks(uuids),
    getSeedTimes(uuids),
  ])
  const current = rows.flatMap((row) => {
    const { locator, timestamp } = settledOrLive(row)
    // Nobody was there: the copy was put there when another one was read
    if (seedTimes.get(row.bookUuid) === timestamp) return []
    return { bookUuid: row.bookUuid, locator, at: timestamp, source: null, wasReadHere: false }
  })
  const left = history.map((spot) => ({ ...spot, wasReadHere: spot.source === null }))
  const candidates = [...left, ...current].flatMap(({ locator, ...spot }) =>
    locator ? { ...spot, locator } : [],
  )
  const read = withoutWaitingVoice(withoutFollowers(candidates))
  const books = await Promise.all(
    [...new Set(read.map((spot) => spot.bookUuid))].map((uuid) => getBookRow(uuid)),
  )
  const bookOf = (spot: SpotCandidate) => books.find((row) => row?.uuid === spot.bookUuid)
  const spots = listSpots(
    read.flatMap((spot) => {
      const book = bookOf(spot)
      const contents = ownManifest(book, isAudioLocator(spot.locator) ? 'audio' : 'text')
      const file = findTrack(spot.locator.href, contents?.readingOrder)?.track
      const fraction = book?.podcast
        ? (spot.locator.locations?.progression ?? null)
        : locatorFraction(spot.locator)
      const found = { ...spot, fraction, file }
      // An episode that is gone can't be played
      return isUntouched(found) || (book?.podcast && !file) ? [] : found
    }),
  )
  const names = new Map(sources.map((source) => [source.bookUuid, sourceDisplayName(source)]))
  const showsNames = new Set(names.values()).size > 1
  return spots.map((spot, index) => {
    const { bookUuid: copyUuid, locator, at, fraction, source } = spot
    const book = bookOf(spot)
    // A place that is only known as a share of the book doesn't tell
    const kind = isAudioLocator(locator) || (book && !book.ebook && !book.readaloud) ? 'audio' : 'text'
    const percent = fraction === null ? null : Math.round(fraction * 100)
    const whenLabel = spotWhenLabel(at, now)
    const contents = ownManifest(book, kind)
    // A chapter doesn't tell which of a show's episodes it is in
    const named = contents && book?.podcast ? { ...contents, toc: contents.readingOrder } : contents
    return {
      key: `${copyUuid}-${at}-${index}`,
      title:
        describeSpot(kind, locator, named) ??
        (percent === null ? 'A spot in the book' : `${percent}% of the book`),
      subtitle: compact([
        formatWord(kind, book),
        showsNames && names.get(copyUuid),
        whenLabel,
        source && `from ${source}`,
      ]).join(' · '),
      percent,
      kind,
      whenLabel,
      bookUuid: copyUuid,
      locator,
    }
  })
}
