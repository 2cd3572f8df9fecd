import { uniqBy } from 'es-toolkit/array'
import { getBooksByUuids, type LibraryEntry } from '#app/database/entries/library-entries.ts'
import { getTouchedSeriesPlaces, type SeriesPlace } from '#app/database/shelves/series-places.ts'
import { buildHomeSeriesCards, type HomeSeriesCard } from './cards/series-cards.ts'
import { HOME_SHELF_LIMIT } from './shelf-books.ts'

export type HomeSeriesShelves = {
  /** All books of the Next Up shelf, which can be thousands. */
  nextUpUuids: string[]
  /** The first books of that shelf. */
  nextUp: LibraryEntry[]
  cards: HomeSeriesCard[]
}

/**
 * Returns every unfinished book after the last finished one of its series, starting with the series that was read last.
 */
function getNextUp(places: readonly SeriesPlace[]): string[] {
  const shown = places.filter(({ isShown }) => isShown)
  const lastFinished = new Map<string, { position: number; readAt: number }>()
  for (const { completed, seriesKey, position, readAt } of shown)
    if (completed && (position ?? 0) > (lastFinished.get(seriesKey)?.position ?? -Infinity))
      lastFinished.set(seriesKey, { position: position ?? 0, readAt: readAt ?? 0 })
  const following = shown.flatMap(({ uuid, completed, seriesKey, position }) => {
    const finished = lastFinished.get(seriesKey)
    return !completed && finished && (position ?? 0) > finished.position
      ? { uuid, readAt: finished.readAt, position }
      : []
  })
  return uniqBy(following, ({ uuid }) => uuid)
    .toSorted((a, b) => b.readAt - a.readAt || (a.position ?? 0) - (b.position ?? 0))
    .map(({ uuid }) => uuid)
}

/** Returns the shelves Next Up and Your Series. Only the books that Home shows are read in full. */
export async function getHomeSeriesShelves(): Promise<HomeSeriesShelves> {
  const places = await getTouchedSeriesPlaces()
  const nextUpUuids = getNextUp(places)
  const firstUuids = nextUpUuids.slice(0, HOME_SHELF_LIMIT)
  const cards = buildHomeSeriesCards(places)
  const rows = await getBooksByUuids([...firstUuids, ...cards.map(({ bookUuid }) => bookUuid)], {
    reader: 'getHomeSeriesShelves',
  })
  const books = new Map(rows.map((row) => [row.uuid, row]))
  return {
    nextUpUuids,
    nextUp: firstUuids.flatMap((uuid) => books.get(uuid) ?? []),
    cards: cards.flatMap(({ bookUuid, ...card }) => {
      const book = books.get(bookUuid)
      return book ? { ...card, book } : []
    }),
  }
}
