import { debounce } from 'es-toolkit/function'
import { deferUntilSettled } from '#app/core/idle.ts'
import { logger } from '#app/core/logging/logger.ts'
import { onTableWrite } from '#app/database/connection/read-cache.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { advanceDownloadQueue } from '#app/features/downloads/queue.ts'
import { files } from '#app/platform/storage/files.ts'
import { appForegrounded, migrationsComplete, sourceSynced } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { prepareNoticeToast } from '#app/store/undo-toast.ts'
import { pendingRowsFile, unfinishedRestoreFile } from './backup-folder.ts'
import { cloudRestore } from './cloud/restore-state.ts'

const SCHEDULE_PREFERENCES = [
  'metadataBackupSchedule',
  'backupCategories',
  'backupRetention',
  'backupToICloud',
  'icloudBackupRetention',
]
const launchDelayMs = 5000
/** For a page that stays in sight for days. */
const checkEveryMs = 3_600_000
const newBooksDelayMs = 2000
const NOTICE_MS = 10_000

async function checkSchedule(dispatch: AppDispatch): Promise<void> {
  // A restore from the cloud first applies the backup schedule, while the library is still empty
  if (cloudRestore.read().kind !== 'idle' || (await getPreferences()).metadataBackupSchedule === 'off') return
  const notice = await (await import('./schedule.ts')).runScheduledBackup()
  if (notice) dispatch(prepareNoticeToast(notice, Date.now(), NOTICE_MS))
}

/** Completes a restore that was interrupted after its tables were written. Never throws. */
export async function finishInterruptedRestore(): Promise<void> {
  try {
    if (await files.exists(unfinishedRestoreFile()))
      await (await import('./unfinished-restore.ts')).finishRestore()
  } catch (error) {
    logger.error('[backup] finishing an interrupted restore failed', error)
  }
}

/** Inserts the restored rows whose books have arrived since. Never throws. */
export async function applyWaitingRows(dispatch: AppDispatch): Promise<void> {
  try {
    if (!(await files.exists(pendingRowsFile()))) return
    if (await (await import('./pending-rows.ts')).applyPendingRestoreRows())
      // Books of automatic lists may have been queued
      await advanceDownloadQueue(dispatch, { reason: 'restored rows' })
  } catch (error) {
    logger.error('[backup] applying deferred restore rows failed', error)
  }
}

export function startBackupListeners(): void {
  onAction(migrationsComplete, (_, listener) => {
    const { dispatch } = listener
    listener.unsubscribe()
    // The app may have been closed right after the books arrived
    deferUntilSettled(() => void applyWaitingRows(dispatch).then(() => checkSchedule(dispatch)), {
      minDelayMs: launchDelayMs,
    })
    setInterval(() => void checkSchedule(dispatch), checkEveryMs)
    // Books also arrive without a sync: from a file, a store or a feed
    const applySoon = debounce(() => void applyWaitingRows(dispatch), newBooksDelayMs)
    onTableWrite((table, statement) => {
      if (table === 'book' && /^\s*insert/i.test(statement)) applySoon()
    })
  })
  onAction(appForegrounded, (_, { dispatch }) => checkSchedule(dispatch))
  onAction(
    preferenceEndpoints.endpoints.updateGlobalPreference.matchFulfilled,
    async ({ meta }, { dispatch }) => {
      if (SCHEDULE_PREFERENCES.includes(meta.arg.originalArgs.name)) await checkSchedule(dispatch)
    },
  )
  onAction(sourceSynced, (_, { dispatch }) => applyWaitingRows(dispatch))
}
