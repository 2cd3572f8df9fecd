import { HARDCOVER_SIGN_IN_TEXT } from '#app/services/hardcover/client.ts'
import type { AppDispatch } from '#app/store/types.ts'
import type { OutboxChange } from './outbox.ts'
import { currentProgress } from './progress.ts'
import { enqueueChanges, progressChanges } from './pushes.ts'
import { hardcoverAccount } from './queries.ts'
import { updateTracking } from './tracking-preference.ts'

type FinishForm = {
  /** Undefined keeps the rating; null removes it. */
  rating?: number | null
  sendProgress: boolean
  text: string
  hasSpoilers: boolean
  asReview: boolean
}

/**
 * Queues everything that the user entered on the finish sheet in one write, then updates the local rating. Throws a
 * message for the user when a text can't be queued, so that the sheet keeps it.
 */
export async function saveFinish(dispatch: AppDispatch, bookUuid: string, form: FinishForm): Promise<void> {
  const { rating, asReview } = form
  const text = form.text.trim()
  const changes: OutboxChange[] = []
  if (rating !== undefined) changes.push({ kind: 'rating', payload: { rating } })
  if (form.sendProgress) changes.push(...progressChanges(await currentProgress(bookUuid), true))
  if (text)
    changes.push({
      kind: asReview ? 'review' : 'note',
      payload: { text, hasSpoilers: asReview && form.hasSpoilers },
    })
  const isQueued = await enqueueChanges(bookUuid, ...changes)
  if (text && !isQueued)
    throw new Error((await hardcoverAccount()) ? 'Syncing is off for this book' : HARDCOVER_SIGN_IN_TEXT)
  if (rating !== undefined) await updateTracking(dispatch, bookUuid, { rating })
}
