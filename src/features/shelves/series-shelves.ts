import { partition, uniqBy } from 'es-toolkit/array'
import { getBooksByUuids, type LibraryEntry } from '#app/database/entries/library-entries.ts'
import type { PeopleTest } from '#app/database/links/link-plans.ts'
import { openPeopleTest } from '#app/database/servers/server-identity.ts'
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
 * Returns every unfinished book after the last finished one of its series, starting with the series that was read last. Of
 * two people with accounts on one server, each has their own copies.
 */
function getNextUp(places: readonly SeriesPlace[], areTwoPeople: PeopleTest): string[] {
  const shown = places.filter(({ isShown }) => isShown)
  const following = [...Map.groupBy(shown, ({ seriesKey }) => seriesKey).values()].flatMap((members) => {
    const [unread, finished] = partition(members, ({ completed }) => !completed)
    const lastFirst = finished.toSorted((a, b) => (b.position ?? 0) - (a.position ?? 0))
    return unread.flatMap(({ uuid, serverUuid, position }) => {
      const last = lastFirst.find((one) => !areTwoPeople(one.serverUuid, serverUuid))
      return last && (position ?? 0) > (last.position ?? 0) ? { uuid, readAt: last.readAt, position } : []
    })
  })
  return uniqBy(following, ({ uuid }) => uuid)
    .toSorted((a, b) => (b.readAt ?? 0) - (a.readAt ?? 0) || (a.position ?? 0) - (b.position ?? 0))
    .map(({ uuid }) => uuid)
}

/** Returns the shelves Next Up and Your Series. Only the books that Home shows are read in full. */
export async function getHomeSeriesShelves(): Promise<HomeSeriesShelves> {
  const places = await getTouchedSeriesPlaces()
  const nextUpUuids = getNextUp(places, await openPeopleTest())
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
