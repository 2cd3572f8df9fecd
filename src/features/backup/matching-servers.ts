import { maxBy } from 'es-toolkit/array'
import { getBookKeyRows } from '#app/database/books/lookups.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import { listAllServerConnections } from '#app/database/servers/connections.ts'
import { accountOf, isSameAccount } from '#app/database/servers/server-identity.ts'
import { getServers, type Server } from '#app/database/servers/servers.ts'
import { matchLocalServer, type SyncedServer } from '#app/features/icloud-sync/records/server-rules.ts'
import { readLoginScope } from '#app/features/sources/server-credentials.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'
import { type BookKeyMap, type Row, tablesForCategories, type TableDump } from './archive-format.ts'
import { textsOf } from './device-books.ts'
import type { ServerSecretsBundle } from './server-secrets.ts'
import { localBookIndex, readNumberedBooks, withNumberedBooks } from './table-dump.ts'

/*
 * A server that was added by hand on two computers has a different uuid on each. These functions match them. Otherwise
 * a backup from the other computer would replace the server with its login and downloads, or add all of its books a
 * second time.
 */

/** Matches servers by the books that they have in common. */
async function matchByBooks(books: readonly Row[], bookKeys: BookKeyMap, given: ReadonlySet<string>) {
  const { byKey } = withNumberedBooks(await localBookIndex(), await readNumberedBooks())
  const serverOfBook = new Map((await getBookKeyRows()).map(({ uuid, serverUuid }) => [uuid, serverUuid]))
  const counts = new Map<string, Map<string, number>>()
  for (const { uuid, serverUuid } of books) {
    const here = serverOfBook.get(byKey.get(bookKeys.get(String(uuid)) ?? '') ?? '')
    if (typeof serverUuid !== 'string' || !here || given.has(serverUuid)) continue
    const candidates = counts.get(serverUuid) ?? new Map<string, number>()
    counts.set(serverUuid, candidates.set(here, (candidates.get(here) ?? 0) + 1))
  }
  return new Map([...counts].map(([uuid, found]) => [uuid, maxBy([...found], ([, count]) => count)![0]]))
}

/** Returns the uuids that the backup's servers have on this device, where they differ. */
export async function findServersHere(dump: TableDump, bookKeys: BookKeyMap): Promise<Map<string, string>> {
  const [here, connections] = await Promise.all([getServers(), listAllServerConnections()])
  const uuids = new Set(here.map(({ uuid }) => uuid))
  if (!dump.server) return matchByBooks(dump.book ?? [], bookKeys, uuids)
  const given = textsOf(dump.server, 'uuid')
  const free: Server[] = here.filter(({ uuid }) => !given.includes(uuid))
  const found = new Map<string, string>()
  const take = (uuid: unknown, match: Server) => {
    found.set(String(uuid), match.uuid)
    free.splice(free.indexOf(match), 1)
  }
  for (const row of dump.server) {
    if (uuids.has(String(row.uuid)) || typeof row.baseUrl !== 'string') continue
    const match = matchLocalServer(row as SyncedServer, free, connections)
    if (match) take(row.uuid, match)
  }
  // Storyteller servers have no id of their own. At another address, only their books tell that it is the same one
  const byBooks = await matchByBooks(dump.book ?? [], bookKeys, uuids)
  for (const { uuid, provider, username, userPermissions } of dump.server) {
    const match = free.find((server) => server.uuid === byBooks.get(String(uuid)))
    if (
      match?.provider === 'storyteller_manual' &&
      provider === match.provider &&
      !found.has(String(uuid)) &&
      isSameAccount(
        accountOf(match),
        accountOf({ username: textOrNull(username), userPermissions: decodeJsonObject(userPermissions) }),
      )
    )
      take(uuid, match)
  }
  return found
}

/** Returns the uuid of each book's server in the backup. */
export const serversOfBooks = ({ book }: TableDump): Record<string, string> =>
  Object.fromEntries(
    (book ?? []).flatMap(({ uuid, serverUuid }) =>
      typeof uuid === 'string' && typeof serverUuid === 'string' ? [[uuid, serverUuid]] : [],
    ),
  )

/** Removes the logins of servers that have a working login on this device. */
export async function secretsHere(
  secrets: ServerSecretsBundle,
  servers: ReadonlyMap<string, string>,
): Promise<ServerSecretsBundle> {
  const needed: ServerSecretsBundle = {}
  for (const [uuid, entry] of Object.entries(secrets)) {
    const here = servers.get(uuid)
    if (!here || !(await readLoginScope(here))) needed[here ?? uuid] = entry
  }
  return needed
}

/**
 * Leaves out the books whose server is neither here nor in the backup. Their reading data is restored when the server
 * is added.
 */
export async function withoutUnreachableBooks(dump: TableDump): Promise<TableDump> {
  if (!dump.book) return dump
  const servers = new Set([
    ...textsOf(dump.server, 'uuid'),
    ...(dump.server ? [] : (await getServers()).map(({ uuid }) => uuid)),
  ])
  const here = new Set((await getBookKeyRows()).map(({ uuid }) => uuid))
  const left = new Set(
    dump.book.flatMap(({ uuid, serverUuid }) =>
      typeof serverUuid === 'string' && !servers.has(serverUuid) && !here.has(String(uuid))
        ? String(uuid)
        : [],
    ),
  )
  if (!left.size) return dump
  // The user's own edits are kept as well
  const details = tablesForCategories(['books']).filter((table) => table !== 'bookMetadataOverride')
  return Object.fromEntries(
    Object.entries(dump).map(([table, rows]) => {
      const key = table === 'book' ? 'uuid' : 'bookUuid'
      const isDetail = details.some((each) => each === table)
      return [table, isDetail && rows ? rows.filter((row) => !left.has(String(row[key]))) : rows]
    }),
  )
}
