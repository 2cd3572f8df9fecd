import { sql } from 'kysely'
import { db } from '#app/database/handles.ts'
import { isNumber } from '#app/database/links/book-keys.ts'
import { getBookNamespaces, keyIn, markedWith, splitKey } from '#app/database/links/travelling-keys.ts'
import { notePlacesMissing } from '#app/database/positions/positions.ts'
import { getPreferences } from '#app/database/preferences.ts'
import {
  adoptFormerServer,
  getServerIdentities,
  isSameAccount,
  renameServer,
} from '#app/database/servers/server-identity.ts'
import { findServer } from '#app/database/servers/servers.ts'
import { findFormerFolders } from '#app/database/storage/book-files.ts'
import { valueList } from '#app/database/value-list.ts'
import { replaceNotes } from './former-books.ts'

/** The column that contains the books' ids on their server. */
export type IdColumn = 'serverBookUuid' | 'opdsEntryId' | 'patreonPostId'

/** Begins the `source` of books that a backup named. */
const RESTORED = '*'

/**
 * Notes the uuids that a backup's books had, for when their servers are added. `keys` has their travelling keys,
 * `servers` the uuids that their servers had.
 */
export const noteRestoredBooks = (
  keys: ReadonlyMap<string, string>,
  servers: Readonly<Record<string, string>>,
): Promise<void> =>
  db.transaction().execute((transaction) =>
    replaceNotes(
      transaction,
      [...keys].map(([bookUuid, key]) => {
        const { id, namespace } = splitKey(key)
        const source = RESTORED + (namespace ?? '')
        return { remoteId: id, source, bookUuid, serverUuid: servers[bookUuid] }
      }),
    ),
  )

/** Returns the uuids of the books that left a server of this device. */
export async function listFormerBooks(): Promise<string[]> {
  const notes = await db
    .selectFrom('formerBook')
    .select('bookUuid')
    .distinct()
    .where('source', 'not like', `${RESTORED}%`)
    .execute()
  return notes.map(({ bookUuid }) => bookUuid)
}

/** Returns the uuids of the books that no server has any more, by the key with which they were synced. */
export async function getFormerBookKeys(
  namespaces: ReadonlyMap<string, string>,
): Promise<Map<string, string>> {
  const notes = await db
    .selectFrom('formerBook')
    .selectAll()
    .where('remoteId', 'not like', '=%')
    .where('bookUuid', 'not in', db.selectFrom('book').select('uuid').where('serverUuid', 'is not', null))
    .execute()
  const { formerServers } = await getPreferences()
  return new Map(
    notes.flatMap(({ remoteId, source, bookUuid }) => {
      const namespace = source.startsWith(RESTORED)
        ? source.slice(RESTORED.length)
        : (namespaces.get(source) ?? formerServers[source]?.namespace)
      const key = keyIn(namespace, remoteId)
      return key ? [[key, bookUuid] as const] : []
    }),
  )
}

/** Returns where a server's former books can be noted, the surest first. */
async function sourcesOf(serverUuid: string, namespace: string | undefined) {
  const identity = (await getServerIdentities()).get(serverUuid)
  // The backup may be from before the server had another address, or an id
  const names = new Set([namespace ?? [], (identity?.names ?? []).map((name) => name.split('/')[0]!)].flat())
  const restored = [...names].flatMap((name) => [markedWith(name, identity?.account ?? ''), name])
  const own = [serverUuid, ...restored.map((name) => RESTORED + name)]
  // Unique ids are recognised also if the server was added by an address that it didn't have here before
  const elsewhere = Object.entries((await getPreferences()).formerServers).flatMap(([uuid, server]) =>
    identity?.account &&
    server.account &&
    server.provider === identity.provider &&
    isSameAccount(server, identity)
      ? uuid
      : [],
  )
  return { own, ofUniqueIds: [...own, ...elsewhere, ...(keyIn(namespace, 'x') === 'x' ? [RESTORED] : [])] }
}

/** The servers to which books have come back that aren't on the device. At the end of the sync, lists download theirs. */
export const serversWithReturns = new Set<string>()

/**
 * Call this with the ids of a server's list before its books are looked up. Downloaded copies that had stayed when their
 * book left belong to the server again. Returns the uuids that the other returning books had, by id. Don't call it
 * within a transaction: it can change preferences, which wait for other writes.
 */
export async function takeFormerBooks(
  serverUuid: string,
  column: IdColumn,
  ids: readonly string[],
): Promise<Map<string, string>> {
  await adoptFormerServer(serverUuid)
  const former = new Map<string, string>()
  if (!(await db.selectFrom('formerBook').select('bookUuid').limit(1).executeTakeFirst())) return former

  const { own, ofUniqueIds } = await sourcesOf(serverUuid, (await getBookNamespaces()).get(serverUuid))
  const notes = await db
    .selectFrom('formerBook')
    .leftJoin('book', 'book.uuid', 'formerBook.bookUuid')
    .select(['remoteId', 'source', 'bookUuid', 'formerBook.serverUuid', 'book.uuid as presentUuid'])
    .where('remoteId', 'in', valueList(ids))
    .where('source', 'in', valueList(ofUniqueIds))
    .where('book.serverUuid', 'is', null)
    .execute()
  if (!notes.length) return former
  const held = await db
    .selectFrom('book')
    .select(sql<string>`${sql.ref(column)}`.as('id'))
    .where('serverUuid', '=', serverUuid)
    .where(column, 'in', valueList(notes.map(({ remoteId }) => remoteId)))
    .execute()
  const isHeld = new Set(held.map(({ id }) => id))
  const stayed: { uuid: string; id: string }[] = []
  const restoredServers = new Set<string>()
  for (const [id, found] of Map.groupBy(notes, ({ remoteId }) => remoteId)) {
    const sources = isNumber(id) ? own : ofUniqueIds
    const note = sources.flatMap((source) => found.find((each) => each.source === source) ?? [])[0]
    if (!note || isHeld.has(id)) continue
    if (note.serverUuid) restoredServers.add(note.serverUuid)
    if (note.presentUuid) stayed.push({ uuid: note.presentUuid, id })
    else former.set(id, note.bookUuid)
  }
  if (stayed.length)
    await sql`update or ignore book set server_uuid = ${serverUuid}, ${sql.ref(column)} = value ->> 'id',
        server_updated_at = null, removed_from_server_at = null, removed_from_server_name = null
      from json_each(${JSON.stringify(stayed)}) where book.uuid = value ->> 'uuid'`.execute(db)
  if (former.size) {
    serversWithReturns.add(serverUuid)
    await findFormerFolders(former.values())
  }
  // What was read meanwhile, here or in a linked copy, still has to reach the server
  const returning = [...former.values(), ...stayed.map(({ uuid }) => uuid)]
  await notePlacesMissing(returning)
  // What the backup has about the server itself, such as whether the user follows it
  for (const uuid of restoredServers) if (!(await findServer(uuid))) await renameServer(uuid, serverUuid)
  return former
}
