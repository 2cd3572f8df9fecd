import { delay } from 'es-toolkit/promise'
import { type Kysely, sql } from 'kysely'
import { logger } from '#app/core/logging/logger.ts'
import { withIndexes } from '#app/database/books/book-removal.ts'
import { isDatabaseLocked, isMissingColumn } from '#app/database/connection/sqlite-errors.ts'
import { db } from '#app/database/handles.ts'
import { changePreference, getPreferences } from '#app/database/preferences.ts'
import { readRow } from '#app/database/read-row.ts'
import type {
  BookFormat,
  Database,
  NewTableRow,
  ServerProvider,
  TableRow,
  TableRowChange,
} from '#app/database/schema.ts'
import { updateRows } from '#app/database/update-rows.ts'
import { deleteBooksFromServer, detachBooksFromServer } from './detach-books.ts'
import { moveAddresses } from './moved-addresses.ts'
import { withPreference } from './preferred-formats.ts'
import { defaultServerName, speaksStoryteller } from './provider-facts.ts'
import { assignServerColor } from './server-colors.ts'

/** A server's row without its last book list, which grows with the library and is only needed by the sync. */
export type Server = Omit<TableRow<'server'>, 'lastListBooksResponse' | 'plexToken'>

const SERVER_COLUMNS = [
  'uuid',
  'name',
  'baseUrl',
  'username',
  'provider',
  'managed',
  'enabled',
  'capabilities',
  'color',
  'preferredFormats',
  'userPermissions',
  'userPermissionsCheckedAt',
  'lastSyncedAt',
  'plexSectionId',
  'plexMachineIdentifier',
  'plexServerName',
  'plexLibraryTitle',
  'plexConnections',
  'plexLastSyncedAt',
  'pinnedConnectionUri',
  'createdAt',
  'updatedAt',
] as const satisfies (keyof Server)[]
const selectServers = (handle = db) => handle.selectFrom('server').select(SERVER_COLUMNS)

/** With these values, the next sync reads everything again. */
export const NOTHING_SYNCED = {
  lastSyncedAt: null,
  plexLastSyncedAt: null,
  lastListBooksResponse: null,
} satisfies Partial<TableRow<'server'>>

const PROVIDER_COLUMNS = {
  provider: `text not null default 'storyteller_manual'`,
  managed: `text not null default 'false'`,
  capabilities: 'text',
}
/** Repairs a library whose migrations missed these columns. */
const ensureServerProviderColumns = () =>
  db.transaction().execute(async (transaction) => {
    const { rows } = await sql<{ name: string }>`select name from pragma_table_info('server')`.execute(
      transaction,
    )
    for (const [column, type] of Object.entries(PROVIDER_COLUMNS))
      if (!rows.some(({ name }) => name === column))
        await sql.raw(`alter table server add column ${column} ${type}`).execute(transaction)
  })

export async function getServers(): Promise<Server[]> {
  try {
    return await selectServers().execute()
  } catch (error) {
    if (!isMissingColumn(error)) throw error
    await ensureServerProviderColumns()
    return selectServers().execute()
  }
}
export const findServer = async (uuid: string): Promise<Server | undefined> =>
  (await getServers()).find((server) => server.uuid === uuid)
/** Throws when there is none. */
export async function getServer(uuid: string): Promise<Server> {
  const server = await findServer(uuid)
  if (!server) throw new Error('This server is no longer on this device.')
  return server
}
export const getServerUuids = async (): Promise<string[]> => (await getServers()).map(({ uuid }) => uuid)

/** Logs what switched a server on or off: the first thing to check when a library seems to vanish. */
export function noteServerEnabledWrite(
  operation: string,
  uuids: readonly string[],
  enabled: string | boolean | undefined,
): void {
  const frames = new Error().stack?.split('\n').slice(3, 7) ?? []
  const callers = frames.map((frame) => /at (?:async )?([\w.$]+) /.exec(frame)?.[1] ?? '?').join(' < ')
  const ids = uuids.map((uuid) => uuid.slice(0, 8)).join(',')
  logger.info(`[server] ${operation}: enabled=${enabled} for ${ids} (${callers})`)
}

/** Chooses a colour and a name when the row has none. Plex names its own rows. */
export async function createServer(row: NewTableRow<'server'>): Promise<Server> {
  const provider = row.provider ?? 'storyteller_manual'
  const others = await getServers()
  const color =
    row.color ||
    assignServerColor(
      provider,
      others.map((other) => other.color),
    )
  const name = row.name?.trim() || provider === 'plex_manual' ? row.name : defaultServerName(provider, others)
  noteServerEnabledWrite('createServer', [row.uuid], row.enabled)
  await db
    .insertInto('server')
    .values({ ...row, color, name })
    .execute()
  return getServer(row.uuid)
}

export async function updateServer(
  uuid: string,
  changes: TableRowChange<'server'>,
  retries = 3,
): Promise<void> {
  if (Object.values(changes).every((value) => value === undefined)) return
  if (changes.enabled !== undefined) noteServerEnabledWrite('updateServer', [uuid], changes.enabled)
  for (let attempt = 0; ; attempt++) {
    try {
      const { baseUrl } = changes
      const write = (handle: Kysely<Database>) =>
        handle.updateTable('server').set(changes).where('uuid', '=', uuid).execute()
      if (baseUrl)
        await db.transaction().execute(async (transaction) => {
          await moveAddresses(transaction, uuid, baseUrl)
          await write(transaction)
        })
      else await write(db)
      return
    } catch (error) {
      if (attempt >= retries || !isDatabaseLocked(error)) throw error
      await delay(500 * 2 ** attempt)
    }
  }
}

/** Whether a row is the Plex library that the user has chosen. */
export const isChosenLibrary = ({ provider, enabled }: { provider?: unknown; enabled?: unknown }): boolean =>
  provider === 'plex_manual' && enabled === 'true'

/** The library reads one Plex library at a time. Returns the uuids of those that were switched off. */
export async function switchOffOtherLibraries(handle: Kysely<Database>, uuid: string): Promise<string[]> {
  const switched = await handle
    .updateTable('server')
    .set({ enabled: 'false' })
    .where('provider', '=', 'plex_manual')
    .where('enabled', '=', 'true')
    .where('uuid', '<>', uuid)
    .returning('uuid')
    .execute()
  const uuids = switched.map((server) => server.uuid)
  if (uuids.length) noteServerEnabledWrite('plexSwap', uuids, 'false')
  return uuids
}
/** Returns the uuids of all servers that were switched on or off. */
export const switchServer = (uuid: string, on: boolean): Promise<string[]> =>
  db.transaction().execute(async (transaction) => {
    noteServerEnabledWrite('switchServer', [uuid], on)
    const { provider } = await transaction
      .updateTable('server')
      .set({ enabled: `${on}` })
      .where('uuid', '=', uuid)
      .returning('provider')
      .executeTakeFirstOrThrow()
    const others = on && provider === 'plex_manual' ? await switchOffOtherLibraries(transaction, uuid) : []
    return [uuid, ...others]
  })

export const setServerLastSyncedAt = (uuid: string): Promise<void> =>
  updateServer(uuid, { lastSyncedAt: Date.now() })

/** `permissions` is JSON text, or null when they could not be read. */
export const setServerUserPermissions = (uuid: string, permissions: string | null): Promise<void> =>
  updateServer(uuid, { userPermissions: permissions, userPermissionsCheckedAt: Date.now() })

export async function getLastListBooksResponse(uuid: string): Promise<unknown[] | null> {
  const row = await db
    .selectFrom('server')
    .select('lastListBooksResponse')
    .where('uuid', '=', uuid)
    .executeTakeFirstOrThrow()
  return Array.isArray(row.lastListBooksResponse) ? row.lastListBooksResponse : null
}
export const setLastListBooksResponse = (uuid: string, value: readonly unknown[] | null): Promise<void> =>
  updateServer(uuid, { lastListBooksResponse: value && JSON.stringify(value) })

export type PrimaryChoice = { serverUuids: readonly string[]; format: BookFormat; on: boolean }
/** The choice is exclusive: every server that isn't listed stops being primary for the format. */
export const setServersPrimaryFor = ({ serverUuids, format, on }: PrimaryChoice): Promise<void> =>
  db.transaction().execute(async (transaction) => {
    for (const server of await selectServers(transaction).execute()) {
      const preferredFormats = withPreference(
        server.preferredFormats,
        format,
        on && serverUuids.includes(server.uuid),
      )
      if (preferredFormats !== server.preferredFormats)
        await updateRows(transaction, 'server', { uuid: server.uuid }, { preferredFormats })
    }
  })

export type DeletedServer = {
  /** The books that stay as books of this device. */
  downloadedBooks: string[]
  server: Server | null
}
export async function deleteServer(uuid: string): Promise<DeletedServer> {
  const deleted = await db.transaction().execute(async (transaction): Promise<DeletedServer> => {
    const server = await selectServers(transaction).where('uuid', '=', uuid).executeTakeFirst()
    if (!server) return { downloadedBooks: [], server: null }
    const downloadedBooks = await deleteBooksFromServer(uuid, transaction)
    await withIndexes(
      transaction,
      { book_to_creator: 'creator_uuid', book_to_series: 'series_uuid', book_to_tag: 'tag_uuid' },
      () => transaction.deleteFrom('server').where('uuid', '=', uuid).execute(),
    )
    return { downloadedBooks, server }
  })
  // These covers were loaded from the server's address; books of other sources keep theirs
  if (deleted.server && speaksStoryteller(deleted.server.provider))
    await detachBooksFromServer(deleted.server, deleted.downloadedBooks)
  return deleted
}

/** Leaves a tombstone from which cloud sync tells the other devices. Never throws. */
export async function recordServerDeletion(uuid: string): Promise<void> {
  try {
    const { icloudServerAliases: aliases, icloudServerSyncState: synced } = await getPreferences()
    // If two devices add the same server at the same time, it gets two records
    const recordIds = Object.keys(aliases).filter((id) => aliases[id] === uuid)
    if (!recordIds.length || uuid in synced) recordIds.push(uuid)
    const deletions = Object.fromEntries(recordIds.map((id) => [id, Date.now()]))
    await changePreference('icloudServerTombstones', (tombstones) => ({ ...tombstones, ...deletions }))
  } catch (error) {
    logger.warn('[icloud-sync] could not record server deletion', error)
  }
}

/** The address of the file in its catalog. A readaloud has none of its own and takes the audiobook's. */
export async function getBookSourceUrl(bookUuid: string, format: BookFormat): Promise<string | null> {
  const row = await readRow(format === 'ebook' ? 'ebook' : 'audiobook', { bookUuid }, 'sourceUrl')
  return row?.sourceUrl ?? null
}

/** Undefined for a book of the device. */
export async function getBookProvider(bookUuid: string): Promise<ServerProvider | undefined> {
  const server = await db
    .selectFrom('book')
    .innerJoin('server', 'server.uuid', 'book.serverUuid')
    .select('server.provider')
    .where('book.uuid', '=', bookUuid)
    .executeTakeFirst()
  return server?.provider
}
