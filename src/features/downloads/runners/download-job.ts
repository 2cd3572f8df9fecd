import { logger } from '#app/core/logging/logger.ts'
import { anonId, trail } from '#app/core/reporting/repro-trail.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'
import type { Server } from '#app/database/servers/servers.ts'
import type { DownloadTarget } from '#app/database/storage/download-budget.ts'
import { saveReproSessionNow } from '#app/features/diagnostics/repro-sessions.ts'
import type { DownloadFailureKind } from '#app/features/downloads/queue-rules.ts'
import { ExplainedError } from '#app/lib/errors/failure-code.ts'
import type { EndpointError } from '#app/store/local-api.ts'
import type { AppDispatch } from '#app/store/types.ts'

/** One attempt to download one format of a book. */
export type DownloadJob = DownloadTarget & {
  book: EntryBook
  server: Server
  dispatch: AppDispatch
  /**
   * Aborted when the download is cancelled or removed. Cancelling waits for the run to end, so pass this to every
   * request.
   */
  signal: AbortSignal
  logPrefix: string
  /** The current step, named in crash reports. */
  stage: string
  /** Further tags for crash reports. */
  tags: Record<string, string>
  /** Takes 0 to 100. May be called at any rate. */
  reportProgress: (percent: number) => void
  /** Called before an ebook is stored. It rejects when the server has sent another book. */
  checkTitle?: (title: string) => Promise<void>
}

/**
 * The part of a download that differs between sources. `runDownload` does the rest: claiming, cancelling, keeping the
 * device awake, progress, failures and the row's status.
 */
export type SourceDownloader = {
  /** Names the source in crash reports, such as "storyteller" or "abs". */
  source: string
  /** Starts each log line, such as "[downloadListener]". */
  logPrefix: string
  /**
   * Called before the download is queued. It can refuse the request, request another format instead, or start the
   * download at once.
   */
  accept?: (
    request: DownloadTarget,
  ) => Promise<EndpointError | { format?: BookFormat; jumpQueue?: boolean } | null>
  /**
   * Downloads the format's files and stores its manifests, usually with `downloadArchive` or `downloadAudioFiles`.
   * `classifyDownloadError` decides by the error's code whether it is retried. May return work to do after the row is marked
   * downloaded, such as saving covers; its failure is only logged.
   */
  fetch: (job: DownloadJob) => Promise<(() => Promise<unknown>) | void>
  /**
   * Replaces marking the row "DOWNLOADED": a podcast's status follows from its episodes. Null if the row should be
   * marked as usual.
   */
  finish?: (job: DownloadJob) => Promise<unknown> | null
  /** Called after a failure has been recorded on the row. */
  onFailed?: (job: DownloadJob, error: unknown, kind: DownloadFailureKind) => Promise<unknown>
}

/** Starts a stage that may crash the app, and leaves a breadcrumb that names it. */
export function enterStage(job: DownloadJob, stage: string): void {
  job.signal.throwIfAborted()
  job.stage = stage
  trail('download.stage', { book: anonId(job.bookUuid), format: job.format, reason: stage })
  saveReproSessionNow()
}

/** Writes a step to the breadcrumbs and to the log. */
export function downloadStage({ bookUuid, format, logPrefix }: DownloadJob, mark: string): void {
  trail('download.stage', { book: anonId(bookUuid), format, stage: mark })
  logger.info(`${logPrefix} stage ${mark} for ${bookUuid} (${format})`)
}

/** For a book of which its source has no file. `why` is for the log. */
export const noDownload = (why: string): ExplainedError =>
  new ExplainedError('refused', 'This book has no download', { cause: new Error(why) })

/** Names a download in log lines and failure messages. */
export const describeTarget = ({ bookUuid, format }: DownloadTarget): string => `${bookUuid} (${format})`
