import pLimit from 'p-limit'
import { anonId, trail } from '#app/core/reporting/repro-trail.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { targetKey } from '#app/database/storage/download-budget.ts'

/* A running download claims its format of a book, so that no two write the same files and a removal can stop it. */

export type DownloadOutcome = 'done' | 'failed' | 'cancelled' | 'skipped'
type Claim = { controller: AbortController; ended: PromiseWithResolvers<void> }
const claims = new Map<string, Claim>()

/** Every start of a download takes a turn. Whatever takes one itself meanwhile sees none start. */
export const inQueueTurn = pLimit(1)

/** Returns the signal that stops the download, or null when another run has claimed the format. */
export function claimDownload(bookUuid: string, format: BookFormat): AbortSignal | null {
  const key = targetKey({ bookUuid, format })
  if (claims.has(key)) return null
  const controller = new AbortController()
  claims.set(key, { controller, ended: Promise.withResolvers() })
  trail('download.start', { book: anonId(bookUuid), format })
  return controller.signal
}

export function releaseDownload(bookUuid: string, format: BookFormat, outcome: DownloadOutcome): void {
  const key = targetKey({ bookUuid, format })
  const claim = claims.get(key)
  if (!claim) return
  claims.delete(key)
  claim.ended.resolve()
  trail('download.end', { book: anonId(bookUuid), format, outcome })
}

export const isDownloadInFlight = (bookUuid: string, format: BookFormat): boolean =>
  claims.has(targetKey({ bookUuid, format }))
export const inFlightDownloadCount = (): number => claims.size

export async function waitForDownloadEnd(bookUuid: string, format: BookFormat): Promise<void> {
  await claims.get(targetKey({ bookUuid, format }))?.ended.promise
}

/** Stops the running download, if there is one. Resolves once it writes no more files. */
export function stopDownload(bookUuid: string, format: BookFormat): Promise<void> {
  claims.get(targetKey({ bookUuid, format }))?.controller.abort()
  return waitForDownloadEnd(bookUuid, format)
}

/**
 * Stops the running downloads and does this work before another run can begin. A second request may be waiting for the
 * end of the first, and would otherwise go on with a row that is about to be reset.
 */
export async function whileDownloadsStopped<Result>(
  bookUuid: string,
  formats: readonly BookFormat[],
  work: () => Promise<Result>,
): Promise<Result> {
  for (const format of formats) while (!claimDownload(bookUuid, format)) await stopDownload(bookUuid, format)
  try {
    return await work()
  } finally {
    for (const format of formats) releaseDownload(bookUuid, format, 'cancelled')
  }
}
