import { appendRawLogLines, LOGS_DIR } from '#app/core/logging/log-files.ts'
import { logger } from '#app/core/logging/logger.ts'
import { rawDb } from '#app/database/handles.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { redactLogText } from '#app/lib/errors/redaction.ts'
import { files } from '#app/platform/storage/files.ts'

const MIGRATION_FAILURE_FILE_NAME = 'last-migration-failure.json'
const file = `${LOGS_DIR}/${MIGRATION_FAILURE_FILE_NAME}`

type Failure = { migrationName?: string; error: unknown; appVersion?: string; gitCommit?: string }
export type MigrationFailureRecord = {
  at: string
  migrationName: string
  error: string
  appVersion: string
  gitCommit: string
  /** Null when it couldn't be read. */
  appliedMigrations: string[] | null
}

const buildMigrationFailureRecord = ({
  now,
  migrationName = 'unknown',
  error,
  appVersion = 'unknown',
  gitCommit = 'unknown',
  appliedMigrations,
}: Failure & { now: Date; appliedMigrations: string[] | null }): MigrationFailureRecord => ({
  at: now.toISOString(),
  migrationName,
  error: redactLogText(errorText(error)),
  appVersion,
  gitCommit,
  appliedMigrations,
})

const migrationFailureLogLines = (record: MigrationFailureRecord, date: Date): string =>
  `${date.toLocaleTimeString()} | ERROR : [migration] FAILED ${record.migrationName} (version ${record.appVersion}, commit ${record.gitCommit}); record in Logs/${MIGRATION_FAILURE_FILE_NAME}\n${record.error}\n`

const appliedMigrations = () =>
  rawDb.execute('select name from kysely_migration order by name').then(
    ({ rows }) => rows.map(({ name }) => name as string),
    () => null,
  )

/** Stores the details that the user needs to report the failure. Returns null when they can't be written. */
export async function recordMigrationFailure(failure: Failure): Promise<MigrationFailureRecord | null> {
  const now = new Date()
  try {
    const record = buildMigrationFailureRecord({
      ...failure,
      now,
      appliedMigrations: await appliedMigrations(),
    })
    await files.makeDirectoryAsync(LOGS_DIR, { intermediates: true })
    await files.writeText(file, JSON.stringify(record, null, 2))
    appendRawLogLines(migrationFailureLogLines(record, now))
    return record
  } catch (error) {
    logger.warn('[migration] could not write the failure record', { error })
    return null
  }
}

/** Logs the failure at each start, until a newer one replaces it. */
export async function notePreviousMigrationFailure(): Promise<void> {
  try {
    if (!(await files.exists(file))) return
    const { migrationName = 'unknown', at = 'unknown' } = JSON.parse(
      await files.readText(file),
    ) as Partial<MigrationFailureRecord>
    logger.warn(
      `[migration] an earlier failure is recorded in Logs/${MIGRATION_FAILURE_FILE_NAME}: ${migrationName} at ${at}`,
    )
  } catch {
    // An unreadable record is ignored
  }
}
