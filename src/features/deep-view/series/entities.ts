import { maxBy } from 'es-toolkit/array'
import { sumBy } from 'es-toolkit/math'
import { canonicalKey, type EntityKind } from '#app/features/deep-view/indexing/entity-names.ts'
import { countOf } from '#app/lib/text/format.ts'
import type { EntryMemberMap, IndexedName } from './queries.ts'

/** How far the user has read: names that first appear later are spoilers. */
export type VoduroPlace = {
  /** The book's order in the series; 0 before the first. */
  order: number
  /** Null means the whole book. */
  chapterIndex: number | null
}
type Presence = {
  entryUuid: string
  order: number
  count: number
  firstChapterIndex: number | null
  fromAudio: boolean
}
/** One person, place or organisation across all books, copies and spellings of a series. */
export type SeriesEntity = {
  key: string
  name: string
  kind: EntityKind
  totalCount: number
  books: Presence[]
  fromAudio: boolean
}

const FROM_AUDIO_NOTE = 'From audio transcription, may be less accurate.'

export const totalMentions = (rows: readonly { count: number }[]): number => sumBy(rows, ({ count }) => count)

/** Returns the value whose rows have the most mentions together, or the first of several. `rows` must not be empty. */
export const mostMentioned = <Row extends { count: number }, Value>(
  rows: readonly Row[],
  valueOf: (row: Row) => Value,
): Value => maxBy([...Map.groupBy(rows, valueOf)], ([, group]) => totalMentions(group))![0]

/** Groups rows by their name key. Rows without a key are left out. */
export function groupByNameKey<Row extends { canonical: string }>(rows: readonly Row[]): Map<string, Row[]> {
  const groups = Map.groupBy(rows, ({ canonical }) => canonicalKey(canonical))
  groups.delete('')
  return groups
}

function presenceIn(entryUuid: string, order: number, rows: readonly IndexedName[]): Presence {
  const firstChapters = rows.flatMap(({ firstChapterIndex }) => firstChapterIndex ?? [])
  return {
    entryUuid,
    order,
    // Not the sum, because linked copies contain the same mentions
    count: Math.max(...rows.map(({ count }) => count)),
    firstChapterIndex: firstChapters.length ? Math.min(...firstChapters) : null,
    fromAudio: rows.every(({ source }) => source === 'audio'),
  }
}

const isSpoiler = ({ order, firstChapterIndex }: Presence, place: VoduroPlace): boolean =>
  order === place.order ? (firstChapterIndex ?? 0) > (place.chapterIndex ?? Infinity) : order > place.order

/**
 * Merges the names of all books, those in the most books first. Counts, spelling and kind come only from the books that
 * `voduroPlace` allows.
 */
export function mergeCrossBookEntities(
  names: readonly IndexedName[],
  entryOfBook: EntryMemberMap,
  orderOfEntry: ReadonlyMap<string, number>,
  voduroPlace: VoduroPlace | null = null,
): SeriesEntity[] {
  const entities = [...groupByNameKey(names)].flatMap(([key, rowsOfKey]) => {
    const kept = [...Map.groupBy(rowsOfKey, ({ bookUuid }) => entryOfBook.get(bookUuid) ?? '')]
      .flatMap(([entryUuid, rows]) => {
        const order = orderOfEntry.get(entryUuid)
        return order === undefined ? [] : { rows, book: presenceIn(entryUuid, order, rows) }
      })
      .filter(({ book }) => !voduroPlace || !isSpoiler(book, voduroPlace))
      .toSorted((a, b) => a.book.order - b.book.order)
    if (!kept.length) return []
    const books = kept.map(({ book }) => book)
    const keptRows = kept.flatMap(({ rows }) => rows)
    return {
      key,
      name: mostMentioned(keptRows, ({ canonical }) => canonical),
      kind: mostMentioned(keptRows, ({ kind }) => kind),
      totalCount: totalMentions(books),
      books,
      fromAudio: books.every(({ fromAudio }) => fromAudio),
    }
  })
  return entities.toSorted(
    (a, b) => b.books.length - a.books.length || b.totalCount - a.totalCount || a.name.localeCompare(b.name),
  )
}

/** Drops the names found in audio for every entry whose text is indexed too. */
export function preferTextNames(
  names: readonly IndexedName[],
  entryOfBook: EntryMemberMap,
  textIndexedEntries: ReadonlySet<string> = new Set(),
): IndexedName[] {
  const withText = new Set([
    ...textIndexedEntries,
    ...names.flatMap(({ source, bookUuid }) => (source === 'audio' ? [] : (entryOfBook.get(bookUuid) ?? []))),
  ])
  return names.filter(
    ({ source, bookUuid }) => source !== 'audio' || !withText.has(entryOfBook.get(bookUuid) ?? ''),
  )
}

/** `bookName` is for a name that is in only one book. */
export const entityPresenceLine = (
  { books, totalCount, fromAudio }: SeriesEntity,
  bookName = `Book ${books[0]?.order}`,
): string =>
  [
    books.length === 1 ? bookName : `In ${books.length} books`,
    countOf(totalCount, 'mention'),
    ...(fromAudio ? ['from audio'] : []),
  ].join(' · ')

export function audioFootnote(entities: readonly SeriesEntity[]): string | null {
  if (!entities.some(({ fromAudio }) => fromAudio)) return null
  return entities.every(({ fromAudio }) => fromAudio)
    ? FROM_AUDIO_NOTE
    : 'Names marked "from audio" are from audio transcription, may be less accurate.'
}
