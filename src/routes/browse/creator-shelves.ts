import { chunk, maxBy } from 'es-toolkit/array'
import { seriesKey } from '#app/database/books/text.ts'
import type { SeriesMembership } from '#app/database/entries/counts.ts'
import { compareSeriesOrder } from '#app/features/history/series-run.ts'
import { lowestPosition } from '#app/features/shelves/cards/series-cards.ts'
import { countOf } from '#app/lib/text/format.ts'

type CreatorShelf = {
  key: string
  name: string
  seriesUuid: string
  entries: { uuid: string; position: number | null }[]
}
type CreatorShelves = { series: CreatorShelf[]; rest: string[] }

const SHELF_LIMIT = 25
const names = new Intl.Collator(undefined, { sensitivity: 'base' })

/** Returns one shelf for each series, however its sources spell it, and the books without a series. */
export function groupCreatorShelves(
  bookUuids: readonly string[],
  memberships: readonly SeriesMembership[],
): CreatorShelves {
  const places = new Map([...new Set(bookUuids)].map((uuid, place) => [uuid, place]))
  const groups = Map.groupBy(
    memberships.filter(({ bookUuid }) => places.has(bookUuid)),
    ({ seriesName }) => seriesKey(seriesName),
  )
  groups.delete('')
  const series = [...groups].map(([key, members]) => ({
    key,
    name: maxBy([...Map.groupBy(members, ({ seriesName }) => seriesName)], ([, votes]) => votes.length)![0],
    seriesUuid: members[0]!.seriesUuid,
    entries: [...Map.groupBy(members, ({ bookUuid }) => bookUuid)]
      .map(([uuid, own]) => ({ uuid, position: lowestPosition(own) }))
      .toSorted(
        (a, b) =>
          compareSeriesOrder({ ...a, title: '' }, { ...b, title: '' }) ||
          places.get(a.uuid)! - places.get(b.uuid)!,
      ),
  }))
  const shelved = new Set(series.flatMap(({ entries }) => entries.map(({ uuid }) => uuid)))
  return {
    series: series.toSorted((a, b) => names.compare(a.name, b.name)),
    rest: [...places.keys()].filter((uuid) => !shelved.has(uuid)),
  }
}

/** `start` is the index of the first of `ids` in the display order. */
type Span = { ids: string[]; start: number }
export type CreatorItem = { key: string } & (
  | ({ type: 'shelf'; shelf: CreatorShelf } & Span)
  | { type: 'rest-heading'; label: string; count: number }
  | ({ type: 'row' } & Span)
)

/** Returns the list's items, and the uuids of their books in display order. */
export function layOutCreatorShelves({ series, rest }: CreatorShelves, numColumns: number) {
  const items: CreatorItem[] = []
  const order: string[] = []
  const span = (ids: string[]): Span => ({ ids, start: order.push(...ids) - ids.length })
  for (const shelf of series) {
    const ids = shelf.entries.slice(0, SHELF_LIMIT).map(({ uuid }) => uuid)
    items.push({ type: 'shelf', key: `shelf-${shelf.key}`, shelf, ...span(ids) })
  }
  if (rest.length)
    items.push({
      type: 'rest-heading',
      key: 'rest-heading',
      label: series.length ? 'Other Books' : 'Books',
      count: rest.length,
    })
  for (const ids of chunk(rest, numColumns))
    items.push({ type: 'row', key: `row-${order.length}`, ...span(ids) })
  return { items, order }
}

export const creatorSummaryLine = (books: number, series: number): string =>
  `${countOf(books, 'book')}${series ? ` · ${series} series` : ''}`
