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
import { decideAcquire, decideRunStop, shouldClose, shouldRequeue, type StopReason } from './decisions.ts'
import type { JobContext, JobOutcome, QueuedJob } from './job-context.ts'

/** Indexes the book's open publication, or opens it for the duration of the run. */
export async function workTextJob(
  { bookUuid, format, attempts, hooks }: QueuedJob,
  context: JobContext,
): Promise<JobOutcome> {
  const folder = getLocalBookExtractedUrl(bookUuid, format)
  const facts = () => ({
    stopRequested: context.isStopRequested(),
    paneRunning: isRunning(bookUuid),
    residentInFormat: isPublicationOpen(bookUuid, folder),
    residentAnyFormat: isPublicationOpen(bookUuid),
    bookInUse: hooks.isInUse(bookUuid),
    bookRetained: isPublicationRetained(bookUuid),
    canOpen: hooks.mayOpenPublication(),
  })
  const access = decideAcquire(facts())
  if (access === 'wait') return 'wait'
  if (access === 'stop' || access === 'skip') {
    // A run that the user watches shows its own result
    if (access === 'skip' && !isRunning(bookUuid)) context.fail('This book is in use. Close it to index it.')
    return 'done'
  }
  const owned = access === 'open'
  if (owned) await recoverFiles({ bookUuid, format })
  const manifest = await (owned ? openPublication(bookUuid, folder) : getTextManifest(bookUuid, format))

  let stopReason: StopReason | null = null
  let skippedWhileAway = false
  function shouldStop(): boolean {
    const now = facts()
    stopReason ??= decideRunStop({ ...now, owned, openBlocked: !now.canOpen, skippedWhileAway })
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
    if (shouldRequeue(stopReason, attempts)) return 'requeue'
    if (stopReason && stopReason !== 'stopped') context.fail('Indexing was interrupted several times.')
    return 'done'
  } finally {
    if (shouldClose({ ...facts(), owned })) await closePublication(bookUuid)
  }
}
