import { delay } from 'es-toolkit/promise'
import {
  applyDownloadsBackupExclusion,
  applyMetadataBackupExclusion,
} from '#app/core/files/backup-exclusions.ts'
import { deferUntilSettled } from '#app/core/idle.ts'
import { logger } from '#app/core/logging/logger.ts'
import { perfSince } from '#app/core/performance/marks.ts'
import { breadcrumbMigration } from '#app/core/reporting/breadcrumbs.ts'
import { areMigrationsComplete, markMigrationsComplete } from '#app/database/connection/migrations-gate.ts'
import { refreshPodcastsMode } from '#app/database/entries/podcasts-mode.ts'
import { refreshLinkingMode } from '#app/database/links/linking-mode.ts'
import { migrateDatabase, runStartupMigrationsOnce } from '#app/database/migrations/migrate.ts'
import {
  notePreviousMigrationFailure,
  recordMigrationFailure,
} from '#app/database/migrations/migration-failure.ts'
import { hydrateBookStorageIndexFromDb, readBookFolders } from '#app/database/storage/storage-index.ts'
import { finishInterruptedRestore } from '#app/features/backup/listeners.ts'
import { startFilesShelf } from '#app/features/downloads/storage/files-shelf.ts'
import { warnOfFullDisk } from '#app/features/downloads/storage/full-disk.ts'
import { openPatchNotes, patchNotesAreDue } from '#app/features/whats-new/whats-new.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { commit, version } from '#app/platform/build-facts.ts'
import {
  absSyncRequested,
  bookOrbitSyncRequested,
  migrationsComplete,
  plexSyncRequested,
} from '#app/store/actions.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import { loadCustomFonts } from './custom-fonts.ts'
import {
  hydrateLaunchCache,
  LAUNCH_CACHE_WAIT_MS,
  readLaunchCache,
  startLaunchCacheSaving,
} from './launch-cache.ts'
import { store } from './store.ts'

export type MigrationFailure = { migrationName?: string; error: string }

const build = { appVersion: version, gitCommit: commit }
const launchSyncs = [plexSyncRequested, absSyncRequested, bookOrbitSyncRequested]
/** The first screens come before the first syncs. */
const launchSyncDelayMs = 4000

/** Starts a read that is awaited later, without an unhandled rejection if an earlier step fails first. */
function startEarly<Result>(reading: Promise<Result>): Promise<Result> {
  reading.catch(() => {})
  return reading
}

async function prepare(): Promise<MigrationFailure | null> {
  const migrating = runStartupMigrationsOnce(() => migrateDatabase(build))
  // There is rarely anything to migrate, so the longest reads start before that is known
  const bookFolders = startEarly(readBookFolders())
  const launchCache = startEarly(readLaunchCache())
  const { error, failedMigrationName, count } = await migrating
  if (error) {
    logger.error(`Migration failed (${failedMigrationName}):`)
    logger.error(errorText(error))
    return { migrationName: failedMigrationName, error: errorText(error) }
  }
  logger.debug('[AppProvider] migrations complete, dispatching migrationsComplete action')
  breadcrumbMigration('complete', count)
  void notePreviousMigrationFailure()
  markMigrationsComplete()
  // Needed by every read of the library
  await Promise.all([refreshLinkingMode(), refreshPodcastsMode()])
  // Before any source looks for its login
  await finishInterruptedRestore()
  store.dispatch(migrationsComplete())
  perfSince('boot', 'boot: migrations complete')

  await Promise.all([
    hydrateBookStorageIndexFromDb(count ? undefined : bookFolders),
    Promise.race([hydrateLaunchCache(store.dispatch, launchCache), delay(LAUNCH_CACHE_WAIT_MS)]),
  ])
  startLaunchCacheSaving(() => store.getState())

  // Read also if they were restored, because many listeners wait for the end of this query
  const { getGlobalPreferences } = preferenceEndpoints.endpoints
  const preferences = await store
    .dispatch(getGlobalPreferences.initiate(undefined, { subscribe: false, forceRefetch: true }))
    .unwrap()
  void applyDownloadsBackupExclusion(preferences.backupDownloads ?? true)
  void applyMetadataBackupExclusion(preferences.backupMetadata ?? true)
  void startFilesShelf()
  void warnOfFullDisk()
  if (patchNotesAreDue(preferences.patchNotes.lastSeenVersion)) openPatchNotes()
  await loadCustomFonts(preferences)
  deferUntilSettled(
    () => {
      for (const ask of launchSyncs) store.dispatch(ask({ reason: 'launch' }))
    },
    { minDelayMs: launchSyncDelayMs },
  )
  return null
}

async function prepareAndReport(): Promise<MigrationFailure | null> {
  try {
    return await prepare()
  } catch (error) {
    logger.error(errorText(error))
    await recordMigrationFailure({ migrationName: 'Startup', error, ...build })
    return { error: errorText(error) }
  }
}

let starting: Promise<MigrationFailure | null> | undefined
/** Migrates the library and loads what the first screens need, once. Returns the failure, if there was one. */
export const startUp = (): Promise<MigrationFailure | null> => (starting ??= prepareAndReport())

const watchMs = 15_000
const mostExtensions = 4

/**
 * Shows a message when the start takes long. If it never ends, the app opens anyway: everything that reads the library
 * then waits. Returns a function that ends this.
 */
export function watchStartUp({
  onSlow,
  onGivenUp,
}: {
  onSlow: () => void
  onGivenUp: () => void
}): () => void {
  let extensions = 0
  const watch = () =>
    setTimeout(() => {
      if (!areMigrationsComplete() && extensions < mostExtensions) {
        extensions++
        logger.warn(`Startup watchdog: migrations still running, extending (${extensions}/${mostExtensions})`)
        onSlow()
        timer = watch()
        return
      }
      if (areMigrationsComplete()) logger.warn('Startup watchdog elapsed; forcing app ready state')
      else logger.error('Startup watchdog: migrations still incomplete after the cap; forcing ready')
      onGivenUp()
    }, watchMs)
  let timer = watch()
  return () => clearTimeout(timer)
}
