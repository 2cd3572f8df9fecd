import { partition } from 'es-toolkit/array'
import { noop } from 'es-toolkit/function'
import { logger } from '#app/core/logging/logger.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { getDeviceIdentity } from '#app/features/icloud-sync/cloud-records.ts'
import { bookKeyMaps } from '#app/features/icloud-sync/records/pass-helpers.ts'
import { version } from '#app/platform/build-facts.ts'
import { deviceModel } from '#app/platform/device-facts.ts'
import { archives } from '#app/platform/storage/archives.ts'
import { files } from '#app/platform/storage/files.ts'
import { ADDRESS_KEYS, hideKeysOf, readAddressKeys } from './address-secrets.ts'
import {
  BACKUP_BOOK_KEYS_ENTRY,
  BACKUP_NUMBERED_KEYS_ENTRY,
  BACKUP_CREDENTIALS_ENTRY,
  BACKUP_FORMER_KEYS_ENTRY,
  BACKUP_MANIFEST_ENTRY,
  BACKUP_SYNCED_LISTS_ENTRY,
  BACKUP_TABLES_ENTRY,
  type BackupCategory,
  backupFileName,
  buildBackupManifest,
  DEFAULT_BACKUP_RETENTION,
  isEmptyLibrary,
  selectBackupsToPrune,
  sidecarNameFor,
  tablesForCategories,
} from './archive-format.ts'
import {
  type BackupEntry,
  deleteBackup,
  ensureBackupsFolder,
  inBackupsFolder,
  listBackups,
  recordAutomaticBackup,
  withStagingFolder,
} from './backup-folder.ts'
import { readPendingKeys, withPendingRows } from './pending-rows.ts'
import { makeProgressReporter, type OnBackupProgress } from './progress.ts'
import { encryptString, extractServerSecrets } from './server-secrets.ts'
import { countRows, dumpBookKeys, dumpTables, readNumberedBooks } from './table-dump.ts'
import { writeTablesFile } from './tables-file.ts'

type Options = {
  passphrase?: string | null
  retention?: number
  automatic?: boolean
  onProgress?: OnBackupProgress
}

export const createBackup = (
  categories: readonly BackupCategory[],
  { passphrase, retention = DEFAULT_BACKUP_RETENTION, automatic = false, onProgress }: Options = {},
): Promise<BackupEntry> =>
  withStagingFolder('create', async (staging) => {
    const report = makeProgressReporter('create', onProgress)
    const createdAtMs = Date.now()
    report('reading')
    const keys = await readAddressKeys()
    const dump = hideKeysOf(await withPendingRows(await dumpTables(tablesForCategories(categories))), keys)

    if (dump.server?.length) {
      if (!passphrase) throw new Error('A passphrase is required to back up server logins')
      report('encrypting')
      const { redacted, bundle } = await extractServerSecrets(dump.server)
      dump.server = redacted
      const envelope = await encryptString(JSON.stringify({ ...bundle, [ADDRESS_KEYS]: keys }), passphrase)
      await files.writeText(staging + BACKUP_CREDENTIALS_ENTRY, JSON.stringify(envelope))
    }

    report('writing')
    const manifest = buildBackupManifest({
      deviceKind: deviceModel(),
      deviceId: (await getDeviceIdentity())?.deviceId,
      createdAt: new Date(createdAtMs).toISOString(),
      appVersion: version || 'unknown',
      buildVariant: 'release',
      categories: [...categories],
      counts: countRows(dump),
      encrypted: !!dump.server?.length,
    })
    await files.writeText(staging + BACKUP_MANIFEST_ENTRY, JSON.stringify(manifest, null, 2))
    await writeTablesFile(staging + BACKUP_TABLES_ENTRY, dump)
    await files.writeText(staging + BACKUP_BOOK_KEYS_ENTRY, JSON.stringify(await dumpBookKeys()))
    const numbered = [...(await readNumberedBooks({ forBackup: true }))].map(([key, uuid]) => [uuid, key])
    await files.writeText(staging + BACKUP_NUMBERED_KEYS_ENTRY, JSON.stringify(Object.fromEntries(numbered)))
    const former = [...(await bookKeyMaps()).departed].map(([key, uuid]) => [uuid, key])
    const formerKeys = Object.fromEntries([...(await readPendingKeys()), ...former])
    await files.writeText(staging + BACKUP_FORMER_KEYS_ENTRY, JSON.stringify(formerKeys))
    const { icloudListSyncedKeys } = await getPreferences()
    await files.writeText(staging + BACKUP_SYNCED_LISTS_ENTRY, JSON.stringify(icloudListSyncedKeys))

    report('compressing')
    const name = backupFileName(createdAtMs)
    const uri = inBackupsFolder(name)
    await ensureBackupsFolder()
    // First, so that no archive is left without it when the app is closed meanwhile
    await files.writeText(inBackupsFolder(sidecarNameFor(name)), JSON.stringify(manifest))
    await archives.createArchive(staging, uri).catch(async (error: unknown) => {
      await deleteBackup(name).catch(noop)
      throw error
    })
    const { size: sizeBytes } = await files.information(uri)
    if (!sizeBytes) throw new Error('Backup archive was not created')
    // Earlier ones are deleted next, and a power cut would leave an empty one
    await files.flush(inBackupsFolder())

    report('finishing')
    // Backups of an empty library never replace those of a full one
    const kinds = partition(await listBackups(), (backup) => isEmptyLibrary(backup.manifest))
    for (const old of kinds.flatMap((backups) => selectBackupsToPrune(backups, retention, name))) {
      await deleteBackup(old)
      logger.info(`[backup] pruned ${old} (retention ${retention})`)
    }
    if (automatic)
      await recordAutomaticBackup(name).catch((error: unknown) =>
        logger.warn('[backup] could not record automatic backup', error),
      )
    logger.info(`[backup] created ${name} (${sizeBytes} bytes, categories=${categories.join(',')})`)
    return { name, uri, createdAtMs, sizeBytes, manifest, automatic }
  })
