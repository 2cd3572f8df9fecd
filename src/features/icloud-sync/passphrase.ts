import { logger } from '#app/core/logging/logger.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { secureStore } from '#app/platform/storage/secure-store.ts'
import { fetchRecord, logICloudFailure, probeEncryptionAvailable, putRecord } from './cloud-records.ts'

/* Syncs the passphrase that encrypts the logins in backups, but only through a cloud with encrypted fields. */

const PASSPHRASE_RECORD_NAME = 'BackupPassphrase'
export const BACKUP_PASSPHRASE_KEY = 'backup.passphrase'

export const getSavedBackupPassphrase = (): Promise<string | null> =>
  secureStore.read(BACKUP_PASSPHRASE_KEY).catch(() => null)
export const setSavedBackupPassphrase = (passphrase: string): Promise<void> =>
  secureStore.write(BACKUP_PASSPHRASE_KEY, passphrase)
export const clearSavedBackupPassphrase = (): Promise<void> =>
  secureStore.remove(BACKUP_PASSPHRASE_KEY).catch(() => {})
export const hasSavedBackupPassphrase = async (): Promise<boolean> => !!(await getSavedBackupPassphrase())

type Outcome<Status> = { status: Status | 'skipped' | 'failed'; reason?: string }

let encryptionAvailable = false
async function whenPermitted<Status>(
  direction: 'push' | 'pull',
  run: () => Promise<Outcome<Status>>,
): Promise<Outcome<Status>> {
  try {
    if (!(await getPreferences()).icloudSync) return { status: 'skipped', reason: 'sync is off' }
    encryptionAvailable ||= await probeEncryptionAvailable()
    return encryptionAvailable ? await run() : { status: 'skipped', reason: 'iCloud Keychain unavailable' }
  } catch (error) {
    logICloudFailure('passphrase', `[icloud-sync] passphrase ${direction} failed`, error)
    return { status: 'failed' }
  }
}

export const syncPassphraseUp = () =>
  whenPermitted<'pushed'>('push', async () => {
    const passphrase = await getSavedBackupPassphrase()
    if (!passphrase) return { status: 'skipped', reason: 'no local passphrase set' }
    if (
      !(await putRecord(
        PASSPHRASE_RECORD_NAME,
        PASSPHRASE_RECORD_NAME,
        { updatedAt: Date.now() },
        { passphrase },
      ))
    )
      return { status: 'failed' }
    logger.info('[icloud-sync] backup passphrase published')
    return { status: 'pushed' }
  })

/** Never replaces a passphrase that this device has. */
export const syncPassphraseDown = () =>
  whenPermitted<'adopted' | 'kept-local' | 'absent'>('pull', async () => {
    if (await hasSavedBackupPassphrase())
      return { status: 'kept-local', reason: 'this device already has one' }
    const passphrase = (await fetchRecord(PASSPHRASE_RECORD_NAME))?.passphrase
    if (!passphrase || typeof passphrase !== 'string') return { status: 'absent' }
    await setSavedBackupPassphrase(passphrase)
    logger.info('[icloud-sync] adopted backup passphrase from iCloud')
    return { status: 'adopted' }
  })
