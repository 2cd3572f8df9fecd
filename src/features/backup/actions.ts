import { getPreferences } from '#app/database/preferences.ts'
import { withoutPasses } from '#app/features/icloud-sync/passes.ts'
import { clearSavedBackupPassphrase, getSavedBackupPassphrase } from '#app/features/icloud-sync/passphrase.ts'
import { diskFailureMessage } from '#app/features/import/refusals.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { countOf, formatSmallSize } from '#app/lib/text/format.ts'
import { showAlert, showConfirmation } from '#app/platform/display/dialogs.ts'
import { shareFile } from '#app/platform/share.ts'
import { pickDocument } from '#app/platform/storage/document-picker.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { noticeUnsaved } from '#app/store/unsaved-notice.ts'
import { announce } from '#app/ui/accessibility/announce.ts'
import { BackupImportError } from './archive-format.ts'
import { type BackupLocation, logBackupFailure } from './backup-failure.ts'
import { type BackupEntry, deleteBackup, listBackups } from './backup-folder.ts'
import { refreshDeviceBackups, refreshICloudBackups, setBackupState } from './backup-state.ts'
import { copyBackupToCloud } from './cloud/copy-backup.ts'
import { deleteICloudBackup, fetchICloudBackup } from './cloud/mirror.ts'
import { createBackup } from './create-backup.ts'
import { importBackupFile } from './import-backup.ts'
import {
  backupContentsLabel,
  categoriesForBackup,
  normalizeBackupCategories,
  restoreQuestion,
} from './labels.ts'
import { promptPassphrase, savePassphrase } from './passphrase-prompt.ts'
import type { OnBackupProgress } from './progress.ts'
import { invalidateRestoredQueries, RESTART_AFTER_RESTORE, restartAfterRestore } from './restart.ts'
import { restoreBackup } from './restore-backup.ts'
import { PassphraseError } from './server-secrets.ts'

/* The actions of the backup pages, with their questions and alerts. None of these throws. */

export type BackupRef = { location: BackupLocation; name: string }

const PASSPHRASE_PURPOSE = "Encrypts your server logins. You'll need it to restore on another device."
const onProgress: OnBackupProgress = (progress) => setBackupState({ progress })

/** Runs `work` while the backup pages show that they are busy, and then lists the backups again. */
async function whileBusy<Result>(work: () => Promise<Result>): Promise<Result> {
  setBackupState({ busy: true, progress: null })
  try {
    return await work()
  } finally {
    await refreshDeviceBackups()
    setBackupState({ busy: false, progress: null })
  }
}

async function localEntryFor({ location, name }: BackupRef) {
  const entry = (await listBackups()).find((backup) => backup.name === name)
  if (entry) return entry
  if (location === 'device') throw new BackupImportError('That backup is no longer here.')
  return fetchICloudBackup(name)
}

export async function backUpNow(): Promise<void> {
  try {
    const preferences = await getPreferences()
    const chosen = normalizeBackupCategories(preferences.backupCategories)
    if (!chosen.length) return void showAlert('Nothing to Back Up', 'Choose something in What to Back Up.')
    let passphrase = await getSavedBackupPassphrase()
    if (chosen.includes('logins') && !passphrase) {
      passphrase = await promptPassphrase('Set Passphrase', PASSPHRASE_PURPOSE)
      if (passphrase === null) return
      if (passphrase) await savePassphrase(passphrase)
    }
    const categories = categoriesForBackup(chosen, !!passphrase)
    if (!categories.length) return
    await whileBusy(async () => {
      const retention = preferences.backupRetention
      const backup = await createBackup(categories, { passphrase, retention, onProgress })
      announce('Backed up')
      const reason = await copyBackupToCloud(backup, preferences)
      if (reason) void showAlert('Saved on This Device Only', reason)
    })
  } catch (error) {
    logBackupFailure('create', 'device', error)
    void showAlert('Backup Failed', syncErrorMessage(error))
  }
}

/** Returns null when the user entered no passphrase. */
async function restoreWithPassphrase({ name, manifest }: Pick<BackupEntry, 'name' | 'manifest'>) {
  const ask = (message = "This backup's server logins are encrypted.") =>
    promptPassphrase('Enter Passphrase', message)
  const saved = await getSavedBackupPassphrase()
  const passphrase = saved || (manifest?.encrypted ? await ask() : null)
  if (manifest?.encrypted && !passphrase) return null
  // Syncs would take what the backup lacks for removed by the user, and tell the other devices. They only wait for the
  // restore itself, as the user may look for the passphrase for a long time
  const restoreWith = (entered: string | null) =>
    withoutPasses(() => restoreBackup(name, { passphrase: entered, onProgress }))
  try {
    return await restoreWith(passphrase)
  } catch (error) {
    // Without a manifest beside it, only an attempt shows that the backup is encrypted
    if (!(error instanceof PassphraseError)) throw error
    const typed = await ask(
      saved
        ? "The saved passphrase didn't match. Enter the one from the device that made this backup."
        : passphrase
          ? "That passphrase didn't match."
          : undefined,
    )
    return typed ? restoreWith(typed) : null
  }
}

export async function restore(ref: BackupRef, dispatch: AppDispatch): Promise<void> {
  try {
    const restored = await whileBusy(async () => restoreWithPassphrase(await localEntryFor(ref)))
    if (!restored) return
    invalidateRestoredQueries(dispatch)
    const { title, body, button } = RESTART_AFTER_RESTORE
    const count = restored.deferredRowCount
    const waiting = count
      ? `\n\n${countOf(count, 'item waits', 'items wait')} for your library to sync, then applies by itself.`
      : ''
    await showAlert(title, body + waiting, [{ text: button }])
    await restartAfterRestore()
  } catch (error) {
    logBackupFailure('restore', ref.location, error)
    void showAlert('Restore Failed', syncErrorMessage(error))
  }
}

export async function share(ref: BackupRef): Promise<void> {
  try {
    await whileBusy(async () => {
      const { uri, name } = await localEntryFor(ref)
      await shareFile(uri, name)
    })
  } catch (error) {
    logBackupFailure('share', ref.location, error)
    void showAlert("Couldn't Share Backup", syncErrorMessage(error))
  }
}

/** Returns the backups that couldn't be deleted. */
export async function remove(refs: readonly BackupRef[]): Promise<BackupRef[]> {
  const failed: BackupRef[] = []
  await whileBusy(async () => {
    for (const ref of refs)
      await (ref.location === 'icloud' ? deleteICloudBackup : deleteBackup)(ref.name).catch(
        (error: unknown) => {
          logBackupFailure('delete', ref.location, error)
          failed.push(ref)
        },
      )
    if (refs.some(({ location }) => location === 'icloud')) await refreshICloudBackups()
  })
  if (failed.length)
    void showAlert(
      failed.length === 1 ? "Couldn't Delete Backup" : `Couldn't Delete ${failed.length} Backups`,
    )
  return failed
}

export async function importFile(dispatch: AppDispatch): Promise<void> {
  const picked = await pickDocument(['application/zip', '.zip']).catch((error: unknown) => {
    logBackupFailure('pick', 'device', error)
    noticeUnsaved(error)
  })
  if (!picked) return
  try {
    const { entry, alreadyPresent } = await whileBusy(() => importBackupFile(picked.uri))
    const confirmed = await showConfirmation(
      alreadyPresent ? 'Already Imported' : 'Backup Imported',
      `${formatSmallSize(entry.sizeBytes)} · ${backupContentsLabel(entry.manifest)}\n\n${restoreQuestion(entry.manifest)}`,
      'Restore',
      { destructive: true, cancel: 'Not Now' },
    )
    if (confirmed) await restore({ location: 'device', name: entry.name }, dispatch)
  } catch (error) {
    logBackupFailure('import', 'device', error)
    void showAlert(
      'Import Failed',
      error instanceof BackupImportError
        ? error.message
        : (diskFailureMessage(error) ?? "That file isn't a Lectern backup."),
    )
  }
}

export async function promptSetPassphrase({ change = false } = {}): Promise<void> {
  const passphrase = await promptPassphrase(
    change ? 'Change Passphrase' : 'Set Passphrase',
    PASSPHRASE_PURPOSE,
  )
  if (!passphrase) return
  await savePassphrase(passphrase).catch(
    (error: unknown) => void showAlert("Couldn't Save Passphrase", syncErrorMessage(error)),
  )
  await refreshDeviceBackups()
}

export async function removePassphrase(): Promise<void> {
  await clearSavedBackupPassphrase()
  await refreshDeviceBackups()
}
