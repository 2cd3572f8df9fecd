import { db } from '#app/database/handles.ts'
import { linkKeyOf } from '#app/database/links/book-keys.ts'
import { listShelfKey } from '#app/features/shelves/shelf-order.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'
import type { BookKeyMap, Row, TableDump } from './archive-format.ts'
import { textsOf } from './device-books.ts'
import { mapTexts } from './map-texts.ts'
import { columnsOf } from './table-dump.ts'

/*
 * The same book, list or tag has another uuid on each device. Before a restore, everything in the backup that is also on
 * this device gets its uuid here. So the files here still belong to their books, and nothing comes twice.
 */

/** What tells a row: its server, and there its name or a book's key. */
const COLUMNS = 'uuid serverUuid name key serverBookUuid opdsEntryId localContentKey patreonPostId'.split(' ')
const TABLES = ['list', 'book', 'status', 'tag', 'creator', 'series', 'serverLibrary'] as const

/** Returns the uuids that the backup's rows have on this device, where they differ. `servers` are those of its servers. */
export async function findRowsHere(
  dump: TableDump,
  servers: ReadonlyMap<string, string>,
): Promise<Map<string, string>> {
  const found = new Map(servers)
  const nameOf = (row: Row) => {
    const [name, server] = [
      textOrNull(row.name ?? row.key) ?? linkKeyOf(row),
      textOrNull(row.serverUuid) ?? '',
    ]
    return name && `${servers.get(server) ?? server} ${name}`
  }
  for (const table of TABLES) {
    const columns = (await columnsOf(table)).filter((column) => COLUMNS.includes(column))
    const here = await db
      .selectFrom(table as 'book')
      .select(columns as 'uuid'[])
      .execute()
    const uuids = new Set(here.map(({ uuid }) => uuid))
    // Lists and books can have another name by now. Of the others, a server has no two with the same one
    const isRenamed = table === 'list' || table === 'book'
    const others = (dump[table] ?? []).filter(({ uuid }) => !isRenamed || !uuids.has(String(uuid)))
    if (!others.length) continue
    const given = new Set(textsOf(dump[table], 'uuid'))
    const free = new Map(here.flatMap((row) => (given.has(row.uuid) ? [] : [[nameOf(row), row.uuid]])))
    for (const row of others) {
      const [uuid, name] = [String(row.uuid), nameOf(row)]
      const match = name && free.get(name)
      if (!match || !free.delete(name)) continue
      found.set(uuid, match)
      // The order of Home's shelves names the list as a shelf
      if (table === 'list') found.set(listShelfKey(uuid), listShelfKey(match))
    }
  }
  return found
}

/** Whether the column names a row. What a server calls its books is the same on each device. */
const isReference = (column: string) =>
  /^(uuid|.+Uuid|ref|bookKey)$/.test(column) && column !== 'serverBookUuid'

/** Changes the rows themselves, because copies of a large library take half a second. */
export function renameReferences(dump: TableDump, uuids: ReadonlyMap<string, string>): void {
  if (!uuids.size) return
  // A book's key begins with the server's uuid if that numbers its books
  const rename = (text: string) =>
    uuids.get(text) ?? text.replace(/^[^/]+(?=\/\d+$)/, (server) => uuids.get(server) ?? server)
  for (const rows of Object.values(dump)) {
    const references = Object.keys(rows?.[0] ?? {}).filter(isReference)
    for (const row of rows ?? [])
      for (const column of references) if (typeof row[column] === 'string') row[column] = rename(row[column])
  }
  for (const table of ['preferences', 'readingAccount'] as const)
    if (dump[table]) dump[table] = mapTexts(dump[table], rename)
}
export const withBooksHere = (keys: BookKeyMap, uuids: ReadonlyMap<string, string>): BookKeyMap =>
  new Map([...keys].map(([uuid, key]) => [uuids.get(uuid) ?? uuid, key]))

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
