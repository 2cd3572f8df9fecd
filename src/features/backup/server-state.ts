import { sql } from 'kysely'
import { logger } from '#app/core/logging/logger.ts'
import { withoutForeignKeys } from '#app/database/connection/without-foreign-keys.ts'
import { db } from '#app/database/handles.ts'
import { invalidatePreferencesCache } from '#app/database/preferences.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { files } from '#app/platform/storage/files.ts'
import { type BackupTable, parseTableDump, type Row, type TableDump } from './archive-format.ts'
import { ensureBackupsFolder, inBackupsFolder, readJson } from './backup-folder.ts'
import { isBookScopedTable } from './book-remapping.ts'
import { bindLoginsToAddresses, clearSessionTokens, readServerUuids } from './server-secrets.ts'
import { localBookIndex } from './table-dump.ts'
import { insertCheckedRows } from './table-restore.ts'

/* Saves this device's sources and organisation to one file, as a safety copy. It never contains a sign-in token. */

const VERSION = 4
const TABLES: readonly BackupTable[] = [
  'server',
  'serverConnection',
  'serverLibrary',
  'preferences',
  'status',
  'tag',
  'creator',
  'bookToStatus',
  'list',
  'bookToList',
  'position',
]
const stateFile = () => inBackupsFolder('server-backup.json')

export async function backupServerState() {
  const tables: TableDump = {}
  for (const table of TABLES)
    tables[table] = (await sql<Row>`select * from ${sql.table(table)}`.execute(db)).rows
  const servers = tables.server ?? []
  tables.server = servers.map((server) => ({ ...server, plexToken: null }))
  const serverUuids = servers.map(({ uuid }) => uuid)
  const state = {
    version: VERSION,
    createdAt: new Date().toISOString(),
    includesTokens: false,
    serverUuids,
    tables,
  }
  await ensureBackupsFolder()
  await files.writeText(stateFile(), JSON.stringify(state, null, 2))
  logger.info(`[serverBackup] backed up ${servers.length} server(s), 0 token(s), includesTokens=false`)
  return { uri: stateFile(), serverCount: servers.length, tokensCopied: 0, includesTokens: false }
}

/** Every server needs a new sign-in afterwards. The caller must call `invalidateRestoredQueries`. */
export async function restoreServerState() {
  if (!(await files.exists(stateFile()))) throw new Error('No server backup found')
  const parsed = await readJson(stateFile())
  const state: Row = isRecord(parsed) ? parsed : {}
  if (state.version !== VERSION)
    throw new Error(`Backup version ${String(state.version)} is not supported (expected ${VERSION})`)
  const tables = parseTableDump(state.tables)
  const formerServers = await readServerUuids()
  await bindLoginsToAddresses(tables.server ?? [])
  await withoutForeignKeys(async (transaction) => {
    for (const table of TABLES.toReversed()) await transaction.deleteFrom(table).execute()
    const { uuids } = await localBookIndex(transaction)
    for (const table of TABLES) {
      const rows = (tables[table] ?? []).filter(
        ({ bookUuid }) => !isBookScopedTable(table) || uuids.has(String(bookUuid)),
      )
      await insertCheckedRows(transaction, table, rows)
    }
  })
  invalidatePreferencesCache()
  await clearSessionTokens(formerServers)
  const serverCount = tables.server?.length ?? 0
  logger.info(`[serverBackup] restored ${serverCount} server(s), 0 token(s)`)
  return {
    serverCount,
    tokensRestored: 0,
    includesTokens: state.includesTokens === true,
    createdAt: String(state.createdAt),
  }
}
