import { db } from '#app/database/handles.ts'
import { listShelfKey } from '#app/features/shelves/shelf-order.ts'
import type { Row, TableDump } from './archive-format.ts'
import { textsOf } from './device-books.ts'
import { mapTexts } from './map-texts.ts'

/** Gives the backup's lists the uuids of this device's lists with the same names. */
export async function withListsHere(dump: TableDump): Promise<TableDump> {
  const given = new Set(textsOf(dump.list, 'uuid'))
  const here = await db.selectFrom('list').select(['uuid', 'name']).execute()
  const known = new Set(here.map(({ uuid }) => uuid))
  const free = new Map(here.flatMap(({ uuid, name }) => (given.has(uuid) ? [] : [[name, uuid]])))
  const uuids = new Map<unknown, string>()
  for (const { uuid, name } of dump.list ?? []) {
    const match = known.has(String(uuid)) ? undefined : free.get(String(name))
    if (!match || !free.delete(String(name))) continue
    uuids.set(uuid, match)
    // The order of Home's shelves names the list as a shelf
    uuids.set(listShelfKey(String(uuid)), listShelfKey(match))
  }
  if (!uuids.size) return dump
  const rename = (column: string) => (row: Row) => ({
    ...row,
    [column]: uuids.get(row[column]) ?? row[column],
  })
  const renameTexts = (rows: Row[]) => mapTexts(rows, (text) => uuids.get(text) ?? text)
  return {
    ...dump,
    list: dump.list!.map(rename('uuid')),
    ...(dump.bookToList && { bookToList: dump.bookToList.map(rename('listUuid')) }),
    ...(dump.readingAccount && { readingAccount: renameTexts(dump.readingAccount) }),
    ...(dump.preferences && { preferences: renameTexts(dump.preferences) }),
  }
}

/**
 * A backup can have what is on lists, the tags of books, or followed servers, without the lists, tags and servers
 * themselves. Leaves out those rows whose list, tag or server isn't on this device either.
 */
export async function withoutDanglingRows(dump: TableDump): Promise<TableDump> {
  const kept = { ...dump }
  for (const [table, links, column] of [
    ['list', 'bookToList', 'listUuid'],
    ['tag', 'bookToTag', 'tagUuid'],
    ['server', 'notificationSubscription', 'ref'],
  ] as const) {
    if (dump[table] || !dump[links]) continue
    const here = new Set((await db.selectFrom(table).select('uuid').execute()).map(({ uuid }) => uuid))
    kept[links] = dump[links].filter((row) => row.scope === 'author' || here.has(String(row[column])))
  }
  return kept
}
