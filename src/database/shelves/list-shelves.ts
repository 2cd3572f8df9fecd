import { type RawBuilder, type SqlBool, sql } from 'kysely'
import { bookIsSerialOrShow } from '#app/database/books/serials.ts'
import { getBooksByUuids, type LibraryEntry, libraryEntries } from '#app/database/entries/library-entries.ts'
import { entryMemberUuids, hasMemberIn } from '#app/database/links/entry-members.ts'

/** By the uuid of each list that has books: how many it has, and the first of them. */
export type ListShelves = Partial<Record<string, { count: number; books: LibraryEntry[] }>>

export const getHomeListShelves = (limit = 15): Promise<ListShelves> =>
  readShelves('getHomeListShelves', sql`list.show_on_home = 1 and not ${bookIsSerialOrShow()}`, limit)
export const getAllListShelves = (limit: number): Promise<ListShelves> =>
  readShelves('getAllListShelves', sql`true`, limit)

/** Returns the lists with their books in the manual order, if there is one, else with the last added first. */
async function readShelves(
  reader: string,
  condition: RawBuilder<SqlBool>,
  limit: number,
): Promise<ListShelves> {
  const members = await libraryEntries()
    .innerJoin('bookToList as member', (join) => join.on('member.bookUuid', 'in', entryMemberUuids()))
    .innerJoin('list', 'list.uuid', 'member.listUuid')
    .select(['member.listUuid', 'book.uuid'])
    .where(hasMemberIn(sql`(select book_uuid from book_to_list)`))
    .where(condition)
    .groupBy(['member.listUuid', 'book.uuid'])
    .orderBy(sql`iif(list.manual_order = 1, coalesce(min(member.position), 0), 0)`)
    .orderBy(sql`julianday(min(member.created_at))`, 'desc')
    .orderBy(sql`max(member.rowid)`, 'desc')
    .execute()
  const lists = [...Map.groupBy(members, ({ listUuid }) => listUuid)].map(([listUuid, all]) => ({
    listUuid,
    count: all.length,
    shown: all.slice(0, limit).map(({ uuid }) => uuid),
  }))
  const rows = await getBooksByUuids([...new Set(lists.flatMap(({ shown }) => shown))], {
    reader,
  })
  const books = new Map(rows.map((row) => [row.uuid, row]))
  return Object.fromEntries(
    lists.map(({ listUuid, count, shown }) => [
      listUuid,
      { count, books: shown.flatMap((uuid) => books.get(uuid) ?? []) },
    ]),
  )
}
