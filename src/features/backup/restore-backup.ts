import { noop } from 'es-toolkit/function'
import { omit } from 'es-toolkit/object'
import { logger } from '#app/core/logging/logger.ts'
import { endPlayerSession } from '#app/core/native/native-player.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import { isNumber } from '#app/database/links/book-keys.ts'
import { seedBaselineAllBooks } from '#app/database/links/new-book-baseline.ts'
import { updatePreference } from '#app/database/preferences.ts'
import { endDownloadsLostBy } from '#app/features/downloads/unfinished.ts'
import { readBeforeRestore } from '#app/features/icloud-sync/records/after-restore.ts'
import { flushRecordedPositions } from '#app/features/positions/recorded-positions.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { pauseSpeaking } from '#app/platform/speech/speak.ts'
import { archives } from '#app/platform/storage/archives.ts'
import { files } from '#app/platform/storage/files.ts'
import { ADDRESS_KEYS, withKeysOf } from './address-secrets.ts'
import {
  BACKUP_BOOK_KEYS_ENTRY,
  BACKUP_NUMBERED_KEYS_ENTRY,
  BACKUP_CREDENTIALS_ENTRY,
  BACKUP_FORMER_KEYS_ENTRY,
  BACKUP_MANIFEST_ENTRY,
  BACKUP_SYNCED_LISTS_ENTRY,
  BACKUP_TABLES_ENTRY,
  type BookKeyMap,
  parseBackupTimestamp,
  parseImportedManifest,
} from './archive-format.ts'
import { inBackupsFolder, readJson, readOptionalJson, withStagingFolder } from './backup-folder.ts'
import { countDeferredRows } from './book-remapping.ts'
import { findRowsHere, renameReferences, withBooksHere, withoutDanglingRows } from './matching-rows.ts'
import { findServersHere, secretsHere, serversOfBooks, withoutUnreachableBooks } from './matching-servers.ts'
import { confirmLoginAddresses } from './passphrase-prompt.ts'
import { makeProgressReporter, type OnBackupProgress } from './progress.ts'
import {
  bindLoginsToAddresses,
  decryptString,
  mergeServerSecrets,
  PassphraseError,
  scopeEarlierLogins,
  type ServerSecretsBundle,
} from './server-secrets.ts'
import { restoreTables } from './table-restore.ts'
import { readTablesFile } from './tables-file.ts'
import { finishRestore, noteRestore } from './unfinished-restore.ts'

async function readBookKeys(staging: string, name: string): Promise<BookKeyMap> {
  const uri = staging + name
  if (name === BACKUP_BOOK_KEYS_ENTRY && !(await files.exists(uri)))
    logger.warn('[backup] bundle has no bookKeys.json, book-scoped rows can only attach on the same install')
  const keys = await readOptionalJson(uri, `[backup] unreadable ${name}, ignoring`)
  return new Map(
    Object.entries(isRecord(keys) ? keys : {}).flatMap(([uuid, key]) =>
      typeof key === 'string' ? [[uuid, key] as const] : [],
    ),
  )
}

/**
 * Returns the keys by which the backup's books are found on this device. A number counts only together with its source, as
 * another server can have given it to another book. Backups of earlier versions have the numbers alone.
 */
function travellingKeysOf(
  bookKeys: BookKeyMap,
  numberedKeys: BookKeyMap,
  formerKeys: BookKeyMap,
): BookKeyMap {
  const isEarlier = !numberedKeys.size && !formerKeys.size
  const usable = [...bookKeys].filter(([, key]) => isEarlier || !isNumber(key))
  return new Map([...formerKeys, ...usable, ...numberedKeys])
}

/** Restores a backup. If it fails before the tables are committed, the library and the logins stay as they were. */
export const restoreBackup = (
  name: string,
  {
    passphrase,
    onProgress,
    confirmAddresses = confirmLoginAddresses,
  }: {
    passphrase?: string | null
    onProgress?: OnBackupProgress
    /** Asks whether the logins of an earlier version's backup may be sent to these addresses. */
    confirmAddresses?: (origins: string[]) => Promise<boolean>
  } = {},
) =>
  withStagingFolder('restore', async (staging) => {
    if (parseBackupTimestamp(name) === null || !(await files.exists(inBackupsFolder(name))))
      throw new Error(`Backup ${name} not found`)
    const report = makeProgressReporter('restore', onProgress)
    report('opening')
    await archives.extractUnchanged(inBackupsFolder(name), staging)

    report('reading')
    // Checked again, because on a computer anybody can put a file into the folder
    const manifest = parseImportedManifest(await readJson(staging + BACKUP_MANIFEST_ENTRY))
    let dump = await readTablesFile(staging + BACKUP_TABLES_ENTRY)
    const bookKeys = await readBookKeys(staging, BACKUP_BOOK_KEYS_ENTRY)
    const numberedKeys = await readBookKeys(staging, BACKUP_NUMBERED_KEYS_ENTRY)
    const formerKeys = await readBookKeys(staging, BACKUP_FORMER_KEYS_ENTRY)
    const syncedLists = await readOptionalJson(
      staging + BACKUP_SYNCED_LISTS_ENTRY,
      '[backup] unreadable synced lists, ignoring',
    )
    const travellingKeys = travellingKeysOf(bookKeys, numberedKeys, formerKeys)

    let secrets: ServerSecretsBundle | undefined
    if (manifest.encrypted) {
      if (!passphrase)
        throw new PassphraseError(
          'This backup is encrypted. A passphrase is required to restore server logins',
        )
      report('decrypting')
      secrets =
        decodeJsonObject(
          await decryptString(await readJson(staging + BACKUP_CREDENTIALS_ENTRY), passphrase),
        ) ?? {}
      if (dump.server) dump.server = mergeServerSecrets(dump.server, secrets)
    }
    dump = await withKeysOf(dump, secrets?.[ADDRESS_KEYS])
    if (secrets) secrets = omit(secrets, [ADDRESS_KEYS])

    const serversHere = await findServersHere(dump, travellingKeys)
    const uuidsHere = await findRowsHere(dump, serversHere)
    renameReferences(dump, uuidsHere)
    dump = await withoutDanglingRows(dump)
    const bookServers = serversOfBooks(dump)
    dump = await withoutUnreachableBooks(dump)
    if (secrets) secrets = await secretsHere(secrets, serversHere)

    report('restoring')
    if (dump.position) {
      // The player would go on at its own place, and store that as the latest. So would a voice that reads aloud
      pauseSpeaking()
      await endPlayerSession()
      await flushRecordedPositions('restore')
    }
    const before = await readBeforeRestore(isRecord(syncedLists) ? syncedLists : {}, manifest)
    // An interrupted restore is completed first, because this one would overwrite its record
    await finishRestore()
    // A restored follow announces only books that arrive from now on
    if (dump.notificationSubscription) await seedBaselineAllBooks()
    await bindLoginsToAddresses(dump.server ?? [])
    if (secrets) secrets = await scopeEarlierLogins(secrets, dump.server ?? [], confirmAddresses)
    const deferred = await endDownloadsLostBy(async () => {
      const keys = {
        bookKeys: withBooksHere(bookKeys, uuidsHere),
        travellingKeys: withBooksHere(travellingKeys, uuidsHere),
      }
      const waiting = await restoreTables(dump, keys, (transaction, rows) =>
        noteRestore(transaction, {
          dump,
          bookServers,
          deferred: rows,
          before,
          bookKeys: keys.travellingKeys,
          secrets,
        }),
      ).catch(async (error: unknown) => {
        await finishRestore().catch(noop)
        throw error
      })
      await finishRestore(() => report('logins'))
      return waiting
    })
    // These switches stay on their device. While one is off, restored serials are hidden and get no new chapters
    if (dump.royalRoadFiction?.length) await updatePreference('showRoyalRoad', true)
    if (dump.server?.some(({ provider }) => provider === 'patreon_manual'))
      await updatePreference('showPatreon', true)
    logger.info(`[backup] restored ${name} (v${manifest.version})`)
    return { manifest, deferredRowCount: countDeferredRows(deferred) }
  })
