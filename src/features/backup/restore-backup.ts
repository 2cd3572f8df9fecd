import { logger } from '#app/core/logging/logger.ts'
import { changePreference, invalidatePreferencesCache } from '#app/database/preferences.ts'
import { hydrateBookStorageIndexFromDb } from '#app/database/storage/storage-index.ts'
import { queueAutoDownloadListBooks } from '#app/features/downloads/auto-download.ts'
import { preferenceRecordName } from '#app/features/icloud-sync/preference-scopes.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import { isRecord } from '#app/lib/is-record.ts'
import { archives } from '#app/platform/storage/archives.ts'
import { files } from '#app/platform/storage/files.ts'
import {
  BACKUP_BOOK_KEYS_ENTRY,
  BACKUP_CREDENTIALS_ENTRY,
  BACKUP_MANIFEST_ENTRY,
  BACKUP_TABLES_ENTRY,
  type BookKeyMap,
  parseBackupTimestamp,
  parseImportedManifest,
  type Row,
  type TableDump,
} from './archive-format.ts'
import { inBackupsFolder, readJson, readOptionalJson, withStagingFolder } from './backup-folder.ts'
import { countDeferredRows } from './book-remapping.ts'
import { addPendingRows } from './pending-rows.ts'
import { makeProgressReporter, type OnBackupProgress } from './progress.ts'
import {
  clearSessionTokens,
  decryptString,
  mergeServerSecrets,
  readServerUuids,
  restoreSessionTokens,
  type ServerSecretsBundle,
} from './server-secrets.ts'
import { restoreTables } from './table-restore.ts'
import { readTablesFile } from './tables-file.ts'

/** No stored preference equals it, so the settings sync takes each restored one for a change made on this device. */
const RESTORED_SNAPSHOT_VALUE = '\0restored'

function markRestoredForSync(preferences: readonly Row[]): Promise<void> {
  const mark = { value: RESTORED_SNAPSHOT_VALUE, timestamp: Date.now() }
  const records = preferences.flatMap(({ name }) => preferenceRecordName(String(name)) ?? [])
  return changePreference('icloudSyncState', (state) => ({
    ...state,
    ...Object.fromEntries(records.map((record) => [record, mark])),
  }))
}

/** The restore has succeeded by now, so a step that fails is only logged. */
async function settleAfterRestore({ preferences, book, bookToList }: TableDump): Promise<void> {
  const warn = (text: string) => (error: unknown) => logger.warn(text, error)
  invalidatePreferencesCache()
  if (preferences?.length)
    await markRestoredForSync(preferences).catch(
      warn("[backup] couldn't mark restored settings for iCloud sync"),
    )
  if (book)
    await hydrateBookStorageIndexFromDb().catch(
      warn("[backup] couldn't reload book storage folders after restore"),
    )
  if (bookToList?.length)
    await queueAutoDownloadListBooks().catch(warn("[backup] couldn't queue the auto-download lists' books"))
}

async function readBookKeys(uri: string): Promise<BookKeyMap> {
  if (!(await files.exists(uri)))
    logger.warn('[backup] bundle has no bookKeys.json, book-scoped rows can only attach on the same install')
  const keys = await readOptionalJson(uri, '[backup] unreadable bookKeys.json, ignoring')
  return new Map(
    Object.entries(isRecord(keys) ? keys : {}).flatMap(([uuid, key]) =>
      typeof key === 'string' ? [[uuid, key] as const] : [],
    ),
  )
}

/** Any failure up to the end of the tables' transaction leaves the library and the logins as they were. */
export const restoreBackup = (
  name: string,
  { passphrase, onProgress }: { passphrase?: string | null; onProgress?: OnBackupProgress } = {},
) =>
  withStagingFolder('restore', async (staging) => {
    if (parseBackupTimestamp(name) === null || !(await files.exists(inBackupsFolder(name))))
      throw new Error(`Backup ${name} not found`)
    const report = makeProgressReporter('restore', onProgress)
    report('opening')
    await archives.extractArchive(inBackupsFolder(name), staging)

    report('reading')
    // checked again, since on a computer anybody can put a file into the folder
    const manifest = parseImportedManifest(await readJson(staging + BACKUP_MANIFEST_ENTRY))
    const dump = await readTablesFile(staging + BACKUP_TABLES_ENTRY)
    const bookKeys = await readBookKeys(staging + BACKUP_BOOK_KEYS_ENTRY)

    let secrets: ServerSecretsBundle | undefined
    if (manifest.encrypted) {
      if (!passphrase)
        throw new Error('This backup is encrypted. A passphrase is required to restore server logins')
      report('decrypting')
      secrets =
        decodeJsonObject(
          await decryptString(await readJson(staging + BACKUP_CREDENTIALS_ENTRY), passphrase),
        ) ?? {}
      if (dump.server) dump.server = mergeServerSecrets(dump.server, secrets)
    }

    report('restoring')
    const formerServers = await readServerUuids()
    const deferred = await restoreTables(dump, bookKeys)
    const deferredRowCount = countDeferredRows(deferred)
    try {
      if (deferredRowCount) await addPendingRows(deferred)
      if (secrets) {
        report('logins')
        await clearSessionTokens(formerServers)
        await restoreSessionTokens(secrets)
      }
    } finally {
      await settleAfterRestore(dump)
    }
    logger.info(`[backup] restored ${name} (v${manifest.version})`)
    return { manifest, deferredRowCount }
  })

export const isPassphraseMissing = (error: unknown): boolean =>
  String(error).includes('A passphrase is required')
