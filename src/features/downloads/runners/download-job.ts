import { logger } from '#app/core/logging/logger.ts'
import { anonId, trail } from '#app/core/reporting/repro-trail.ts'
import { saveReproSessionNow } from '#app/features/diagnostics/repro-sessions.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'
import type { Server } from '#app/database/servers/servers.ts'
import type { DownloadTarget } from '#app/database/storage/download-budget.ts'
import type { EndpointError } from '#app/store/local-api.ts'
import type { AppDispatch } from '#app/store/types.ts'
import type { DownloadFailureKind } from '#app/features/downloads/queue-rules.ts'

/** One attempt at one format of one book, as a source sees it. */
export type DownloadJob = DownloadTarget & {
  book: EntryBook
  server: Server
  dispatch: AppDispatch
  /** Aborted when the download is cancelled or removed. The cancel waits for the run: pass it to every request. */
  signal: AbortSignal
  logPrefix: string
  /** The step in progress, named in the report of a failure. */
  stage: string
  /** Further tags for that report. */
  tags: Record<string, string>
  /** 0 to 100. May be called as often as one likes. */
  reportProgress: (percent: number) => void
}

/**
 * A source's share of a download. The queue, the claim, cancelling, keeping the device awake, progress, settling a
 * failure and marking the row are done for it by `runDownload`.
 */
export type SourceDownloader = {
  /** In crash reports: "storyteller", "abs". */
  source: string
  /** In log lines: "[downloadListener]". */
  logPrefix: string
  /** Before anything is queued: refuses the request, fetches another format for it, or starts it past the queue. */
  accept?: (
    request: DownloadTarget,
  ) => Promise<EndpointError | { format?: BookFormat; jumpQueue?: boolean } | null>
  /**
   * Puts the format's files in place and stores its manifests, usually by `downloadArchive` or `downloadAudioFiles`.
   * What it throws decides the row's fate: see `classifyDownloadError`. It may return work for after the row is marked
   * downloaded, such as saving covers; a failure of that is only logged.
   */
  fetch: (job: DownloadJob) => Promise<(() => Promise<unknown>) | void>
  /** In place of marking the row "DOWNLOADED": a podcast's row follows its episodes. Null leaves it to the runner. */
  finish?: (job: DownloadJob) => Promise<unknown> | null
  /** After a failure has been recorded on the row. */
  onFailed?: (job: DownloadJob, error: unknown, kind: DownloadFailureKind) => Promise<unknown>
}

/** For a stage that may take the app down: the next start can tell from the trail where it stopped. */
export function enterStage(job: DownloadJob, stage: string): void {
  job.signal.throwIfAborted()
  job.stage = stage
  trail('download.stage', { book: anonId(job.bookUuid), format: job.format, reason: stage })
  saveReproSessionNow()
}

/** A progress mark in the trail and the log. */
export function downloadStage({ bookUuid, format, logPrefix }: DownloadJob, mark: string): void {
  trail('download.stage', { book: anonId(bookUuid), format, stage: mark })
  logger.info(`${logPrefix} stage ${mark} for ${bookUuid} (${format})`)
}

/** How log lines and failure messages name a download. */
export const describeTarget = ({ bookUuid, format }: DownloadTarget): string => `${bookUuid} (${format})`
