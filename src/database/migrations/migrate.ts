import { logger } from '#app/core/logging/logger.ts'
import { notePerfMigrations } from '#app/core/performance/launch-timing.ts'
import { breadcrumbMigration } from '#app/core/reporting/breadcrumbs.ts'
import { isMissingTable } from '#app/database/connection/sqlite-errors.ts'
import { asOneMigration, migratorDb, rawDb } from '#app/database/handles.ts'
import { recordMigrationFailure } from './migration-failure.ts'
import { type MigrationName, migrationNames } from './names.ts'

export type MigrationResult = { error?: unknown; failedMigrationName?: string; count: number }
type Build = { appVersion?: string; gitCommit?: string }

let startup: Promise<MigrationResult> | undefined
/** Migrates once per process. Later callers get the same result, even after a failure. */
export const runStartupMigrationsOnce = (run: () => Promise<MigrationResult>): Promise<MigrationResult> =>
  (startup ??= run())

/** Returns the applied migrations, which are recorded in the format of the query builder's own migrator. */
async function appliedNames(): Promise<Set<string>> {
  try {
    const { rows } = await rawDb.execute('select name from kysely_migration')
    return new Set(rows.map(({ name }) => name as string))
  } catch (error) {
    if (!isMissingTable(error)) throw error
    logger.info('Skipping migration compatibility merge', { error: String(error) })
    await rawDb.execute(
      'create table kysely_migration (name varchar(255) not null primary key, timestamp varchar(255) not null)',
    )
    return new Set()
  }
}

async function pendingNames(): Promise<MigrationName[]> {
  const applied = await appliedNames()
  for (const migrationName of applied)
    // From a newer or another build; the migration counts as applied
    if (!migrationNames.some((name) => name === migrationName))
      logger.warn('Registered compatibility no-op migration', { migrationName })
  return migrationNames.filter((name) => !applied.has(name))
}

export const isLibraryUpToDate = async (): Promise<boolean> => !(await pendingNames()).length

/**
 * Updates the library to the latest schema. Each migration is one transaction with the record that it ran. One that
 * fails changes nothing, and the next start tries it again.
 */
export async function migrateDatabase({ appVersion, gitCommit }: Build): Promise<MigrationResult> {
  breadcrumbMigration('start')
  const start = Date.now()
  let count = 0
  let current: string | undefined
  try {
    const pending = await pendingNames()
    if (pending.length) {
      const { migrations } = await import('./list.ts')
      for (current of pending) {
        count++
        const note = `insert into kysely_migration values ('${current}', '${new Date().toISOString()}')`
        await asOneMigration(() => migrations[current as MigrationName].up(migratorDb), note)
      }
    }
    notePerfMigrations(Date.now() - start, count)
    return { count }
  } catch (error) {
    notePerfMigrations(Date.now() - start, count)
    breadcrumbMigration('failed', count)
    await recordMigrationFailure({ migrationName: current, error, appVersion, gitCommit })
    return { error, failedMigrationName: current, count }
  }
}
