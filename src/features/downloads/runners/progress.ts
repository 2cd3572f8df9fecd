import { logger } from '#app/core/logging/logger.ts'
import type { DownloadTarget } from '#app/database/storage/download-budget.ts'
import { writeDownloadProgress } from '#app/features/downloads/queries.ts'
import { showDownloadState } from '#app/features/library/cached-books.ts'
import { throttle } from '#app/lib/async/throttle.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'
import type { AppDispatch } from '#app/store/types.ts'

const SCREEN_INTERVAL_MS = 250
const ROW_INTERVAL_MS = 10_000

/**
 * Shows a download's progress on every screen, and stores it on the row from time to time. Calls `onRowGone` when the
 * row no longer exists or was cancelled, such as after its server was removed.
 */
export function createProgressWriter(dispatch: AppDispatch, target: DownloadTarget, onRowGone: () => void) {
  let highest = -1
  let writtenAt = -Infinity
  let writing: Promise<void> = Promise.resolve()

  async function persistDownloadProgress(downloadProgress: number): Promise<void> {
    if (hasPassed(ROW_INTERVAL_MS, writtenAt)) {
      writtenAt = Date.now()
      if (!(await writeDownloadProgress(target, downloadProgress))) return onRowGone()
    }
    const state = { downloadStatus: 'DOWNLOADING', downloadProgress } as const
    showDownloadState(dispatch, target.bookUuid, [target.format], state)
  }
  const persistSoon = throttle(() => {
    writing = writing
      .then(() => persistDownloadProgress(highest))
      .catch((error: unknown) => logger.warn('[downloadShared] could not write progress', error))
  }, SCREEN_INTERVAL_MS)

  return {
    /** The progress never decreases, and reaches 100 only when the book is ready. */
    report: (percent: number): void => {
      highest = Math.max(highest, Math.min(99, Math.round(percent)))
      persistSoon()
    },
    /** Call before the row gets its final status: a late write would set it back to "DOWNLOADING". */
    stop: (): Promise<void> => {
      persistSoon.cancel()
      return writing
    },
  }
}
