import { sql } from 'kysely'
import { breadcrumbMigration, notePerfMigrations } from '#app/core/diagnostics.ts'
import { logger } from '#app/core/logger.ts'
import { asOneMigration, migratorDb, rawDb } from './handles.ts'
import { recordMigrationFailure } from './migration-failure.ts'
import { migrations } from './migrations/list.ts'

export type MigrationResult = { error?: unknown; failedMigrationName?: string; count: number }
type Build = { appVersion?: string; gitCommit?: string }

let startup: Promise<MigrationResult> | undefined
/** Whoever asks, and however it ended, there is one run in the life of the process. */
export const runStartupMigrationsOnce = (run: () => Promise<MigrationResult>): Promise<MigrationResult> =>
  (startup ??= run())

async function appliedNames(): Promise<Set<string>> {
  await rawDb.execute(
    'create table if not exists kysely_migration (name varchar(255) not null primary key, timestamp varchar(255) not null)',
  )
  const { rows } = await rawDb.execute('select name from kysely_migration')
  return new Set(rows.map(({ name }) => name as string))
}

/**
 * Brings the library to its latest shape. Each step is written together with the note that it ran, or not at all:
 * a step that fails leaves everything as it found it, and the next start tries again from there.
 */
export async function migrateDatabase({ appVersion, gitCommit }: Build): Promise<MigrationResult> {
  breadcrumbMigration('start')
  const start = Date.now()
  let count = 0
  let current: string | undefined
  try {
    const applied = await appliedNames()
    for (const migrationName of applied)
      // written by a newer or another build; the step counts as present
      if (!Object.hasOwn(migrations, migrationName))
        logger.warn('Registered compatibility no-op migration', { migrationName })

    for (const name of Object.keys(migrations).toSorted()) {
      if (applied.has(name)) continue
      current = name
      count++
      await asOneMigration(async () => {
        await migrations[name]!.up(migratorDb)
        await sql`insert into kysely_migration values (${name}, ${new Date().toISOString()})`.execute(
          migratorDb,
        )
      })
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
