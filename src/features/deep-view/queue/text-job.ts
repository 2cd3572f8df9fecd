import { getLocalBookExtractedUrl } from '#app/core/files/storage-layout.ts'
import {
  closePublication,
  isPublicationOpen,
  isPublicationRetained,
  openPublication,
} from '#app/core/native/native-player.ts'
import { getTextManifest } from '#app/features/deep-view/queries.ts'
import { isRunning, runDeepViewIndex } from '#app/features/deep-view/runner.ts'
import { recoverFiles } from '#app/features/downloads/verify-files.ts'
import type { JobContext, JobOutcome, QueuedJob } from './job-context.ts'

/** How often an interrupted job is queued again. */
const MAX_ATTEMPTS = 3

/** Indexes the book's open publication, or opens it for the duration of the run. */
export async function workTextJob(
  { bookUuid, format, attempts, hooks }: QueuedJob,
  context: JobContext,
): Promise<JobOutcome> {
  const folder = getLocalBookExtractedUrl(bookUuid, format)
  const isOpen = () => isPublicationOpen(bookUuid, folder)
  const isNeeded = () => hooks.isInUse(bookUuid) || isPublicationRetained(bookUuid)
  // A run that the user watches shows its own result
  if (context.isStopRequested() || isRunning(bookUuid)) return 'done'
  const owned = !isOpen()
  if (owned && (isPublicationOpen(bookUuid) || isNeeded())) {
    context.fail('This book is in use. Close it to index it.')
    return 'done'
  }
  if (owned && !hooks.mayOpenPublication()) return 'wait'
  if (owned) await recoverFiles({ bookUuid, format })
  const manifest = await (owned ? openPublication(bookUuid, folder) : getTextManifest(bookUuid, format))

  let stopReason: 'stopped' | 'interrupted' | null = null
  let skippedWhileAway = false
  function shouldStop(): boolean {
    const givesWay = owned && (hooks.isInUse(bookUuid) || !hooks.mayOpenPublication())
    if (context.isStopRequested()) stopReason ??= 'stopped'
    else if (!isOpen() || skippedWhileAway || givesWay) stopReason ??= 'interrupted'
    return !!stopReason
  }
  try {
    if (!manifest?.readingOrder?.length) {
      context.fail('This ebook has no text to index.')
      return 'done'
    }
    if (!shouldStop() && !isRunning(bookUuid))
      await runDeepViewIndex({
        bookUuid,
        manifest,
        shouldStop,
        onChapterSkipped: () => (skippedWhileAway ||= context.wasAway()),
        onProgress: (done, total) => context.report('indexing', done, total),
      })
    if (stopReason !== 'interrupted') return 'done'
    if (attempts < MAX_ATTEMPTS) return 'requeue'
    context.fail('Indexing was interrupted several times.')
    return 'done'
  } finally {
    if (owned && isOpen() && !isNeeded()) await closePublication(bookUuid)
  }
}
