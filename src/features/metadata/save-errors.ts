import { logger } from '#app/core/logging/logger.ts'
import { yesNo } from '#app/core/reporting/report-helpers.ts'
import { reportableError, type ReportableError } from '#app/core/reporting/reportable-error.ts'
import { runningSyncEnded, syncsInProgress } from '#app/features/sources/syncs-in-progress.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { httpStatusOf } from '#app/lib/errors/failure-code.ts'

export type SaveFailure = { source: string; status: number | null; cover: boolean }

/** Some places took the edit and others didn't. Nothing is rolled back. */
export class PartialSaveError extends Error {
  readonly failures: readonly SaveFailure[]
  constructor(message: string, failures: readonly SaveFailure[] = [], options?: ErrorOptions) {
    super(message, options)
    this.failures = failures
  }
}

const SOURCE_TAGS: Record<string, string> = {
  Storyteller: 'storyteller',
  Audiobookshelf: 'abs',
  Plex: 'plex',
  'This Device': 'local',
  All: 'all',
}
const metadataSourceTag = (providerName: string): string => SOURCE_TAGS[providerName] ?? 'unknown'

export type Failure = SaveFailure & { text: string }
export const failureOf = (
  { providerName }: { providerName: string },
  label: string,
  error: unknown,
  cover: boolean,
): Failure => ({
  text: `${label}: ${syncErrorMessage(error)}`,
  source: metadataSourceTag(providerName),
  status: httpStatusOf(error) ?? null,
  cover,
})

export function metadataSaveError(
  error: unknown,
  providerName: string,
  fields: string[],
  hadCovers: boolean,
): ReportableError {
  const tags = (sources: string) => ({ 'edit.failed_sources': sources, 'edit.cover': yesNo(hadCovers) })
  if (!(error instanceof PartialSaveError))
    return reportableError('MetadataSaveFailed', error, {
      tags: tags(providerName === 'All' ? 'local' : metadataSourceTag(providerName)),
      extra: { fields, status: httpStatusOf(error) },
    })
  const { failures } = error
  return reportableError('MetadataPartialSave', 'some sources did not save', {
    tags: tags([...new Set(failures.map(({ source }) => source))].toSorted().join('+') || 'unknown'),
    extra: {
      fields,
      statuses: failures.map(({ status }) => status),
      coverFailed: failures.some(({ cover }) => cover),
    },
  })
}

/**
 * Reads a book again that was edited on its server. The edit is saved there even if this fails, and the next sync brings
 * it. A running sync may have asked for the book before, and would undo the edit here: after it, the book is read once
 * more.
 */
export async function readSavedBook(serverUuid: string, read: () => Promise<unknown>): Promise<void> {
  const tryToRead = () =>
    read().catch((error: unknown) =>
      logger.warn('[metadata-edit] could not read the saved book', { error: syncErrorMessage(error) }),
    )
  if (syncsInProgress.has(serverUuid)) void runningSyncEnded(serverUuid).then(tryToRead)
  await tryToRead()
}
