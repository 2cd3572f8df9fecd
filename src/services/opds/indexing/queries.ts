import { sql } from 'kysely'
import { insertIfParentsExist, logSkippedWrite } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'
import type { TableRow, TableRowChange } from '#app/database/schema.ts'
import {
  ensureDefaultServerLibraries,
  listServerLibraries,
  type ServerLibrary,
} from '#app/database/servers/libraries.ts'
import { findServer, getServers } from '#app/database/servers/servers.ts'
import { valueList } from '#app/database/value-list.ts'
import { booksWithDownload } from '#app/features/downloads/queries.ts'

export type OpdsLibraryIndex = TableRow<'opdsLibraryIndex'>
export type OpdsIndexChange = TableRowChange<'opdsLibraryIndex'>
export type IndexedLibrary = { libraryUuid: string; serverUuid: string }

export class OpdsLibraryGoneError extends Error {
  override name = 'OpdsLibraryGoneError'
  constructor() {
    super('This catalog is no longer on this device')
  }
}

export const getOpdsLibraryIndex = (libraryUuid: string): Promise<OpdsLibraryIndex | undefined> =>
  db.selectFrom('opdsLibraryIndex').selectAll().where('libraryUuid', '=', libraryUuid).executeTakeFirst()

export const listAllOpdsLibraryIndexes = (): Promise<OpdsLibraryIndex[]> =>
  db.selectFrom('opdsLibraryIndex').selectAll().execute()

export const listEnabledOpdsLibraryIndexes = (): Promise<OpdsLibraryIndex[]> =>
  db
    .selectFrom('opdsLibraryIndex')
    .selectAll()
    .where('enabled', '=', 'true')
    .where('serverUuid', 'in', db.selectFrom('server').select('uuid').where('provider', '=', 'opds_manual'))
    .execute()

export const isOpdsCatalogServer = async (serverUuid: string): Promise<boolean> =>
  (await findServer(serverUuid))?.provider === 'opds_manual'

export async function updateOpdsLibraryIndex(libraryUuid: string, changes: OpdsIndexChange): Promise<void> {
  await db.updateTable('opdsLibraryIndex').set(changes).where('libraryUuid', '=', libraryUuid).execute()
}

export const NO_PROGRESS = { progress: 0, entriesIndexed: 0, entriesTotal: 0, nextUrl: null }
export const resetOpdsLibraryIndexProgress = (libraryUuid: string): Promise<void> =>
  updateOpdsLibraryIndex(libraryUuid, { ...NO_PROGRESS, status: 'NONE', lastError: null })

/** Returns the index row. A new one is switched on. Throws `OpdsLibraryGoneError`. */
export async function ensureOpdsLibraryIndex({
  libraryUuid,
  serverUuid,
}: IndexedLibrary): Promise<OpdsLibraryIndex> {
  const existing = await getOpdsLibraryIndex(libraryUuid)
  if (existing) return existing
  const rootUrl = (await findServer(serverUuid))?.baseUrl ?? null
  await insertIfParentsExist(db, 'opdsLibraryIndex', { libraryUuid, serverUuid, enabled: 'true', rootUrl }, [
    { table: 'serverLibrary', uuid: libraryUuid },
    { table: 'server', uuid: serverUuid },
  ])
    .onConflict((conflict) => conflict.column('libraryUuid').doNothing())
    .execute()
  const created = await getOpdsLibraryIndex(libraryUuid)
  if (created) return created
  logSkippedWrite('ensureOpdsLibraryIndex', 'serverLibrary')
  throw new OpdsLibraryGoneError()
}

/**
 * Returns the books that an index has listed, and those without a download. The others were added from a page that no
 * index reads, such as the user's loans.
 */
export async function withoutTakenBooks(bookUuids: readonly string[]): Promise<string[]> {
  if (!bookUuids.length) return []
  const books = await db
    .selectFrom('book')
    .select('uuid')
    .where('uuid', 'in', valueList(bookUuids))
    // Only books from an index have a stamp
    .where(sql<boolean>`(server_updated_at is not null or uuid not in (${booksWithDownload()}))`)
    .execute()
  return books.map(({ uuid }) => uuid)
}

export async function countIndexedBooks(serverUuid: string): Promise<number> {
  const { count } = await db
    .selectFrom('book')
    .select(sql<number>`count(*)`.as('count'))
    .where('serverUuid', '=', serverUuid)
    .where('serverUpdatedAt', 'is not', null)
    .executeTakeFirstOrThrow()
  return count
}

/** Only changes the setting, without starting or cancelling a run. */
export async function setOpdsIndexEnabled({
  enabled,
  ...library
}: IndexedLibrary & { enabled: boolean }): Promise<OpdsLibraryIndex> {
  await ensureOpdsLibraryIndex(library)
  await updateOpdsLibraryIndex(library.libraryUuid, { enabled: `${enabled}` })
  return ensureOpdsLibraryIndex(library)
}

export const catalogLibraryOf = (libraries: readonly ServerLibrary[]): ServerLibrary | undefined =>
  libraries.find(({ key }) => key === 'opds') ?? libraries[0]

/** Returns the library's uuid. A catalog that has an index row already, on or off, stays as it is. */
export async function enableIndexForNewOpdsServer({
  serverUuid,
  rootUrl,
}: {
  serverUuid: string
  rootUrl: string
}): Promise<string | undefined> {
  const libraryUuid = catalogLibraryOf(await listServerLibraries(serverUuid))?.uuid
  if (!libraryUuid || (await getOpdsLibraryIndex(libraryUuid))) return undefined
  try {
    await ensureOpdsLibraryIndex({ libraryUuid, serverUuid })
  } catch (error) {
    if (error instanceof OpdsLibraryGoneError) return undefined
    throw error
  }
  await updateOpdsLibraryIndex(libraryUuid, { rootUrl })
  return libraryUuid
}

export async function enableIndexForUnsetOpdsCatalogs(): Promise<string[]> {
  const enabled: string[] = []
  for (const { uuid: serverUuid, baseUrl: rootUrl, provider } of await getServers()) {
    if (provider !== 'opds_manual') continue
    await ensureDefaultServerLibraries({ serverUuid, provider })
    const libraryUuid = await enableIndexForNewOpdsServer({ serverUuid, rootUrl })
    if (libraryUuid) enabled.push(libraryUuid)
  }
  return enabled
}
