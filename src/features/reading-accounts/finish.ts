import type { AppDispatch } from '#app/store/types.ts'
import type { OutboxChange } from './outbox.ts'
import { currentProgress } from './progress.ts'
import { enqueueChanges, progressChanges } from './pushes.ts'
import { updateTracking } from './tracking-preference.ts'

type FinishForm = {
  /** Undefined keeps the rating; null removes it. */
  rating?: number | null
  sendProgress: boolean
  text: string
  hasSpoilers: boolean
  asReview: boolean
}

/** Queues everything that the user entered on the finish sheet in one write, then updates the local rating. */
export async function saveFinish(dispatch: AppDispatch, bookUuid: string, form: FinishForm): Promise<void> {
  const { rating, asReview } = form
  const text = form.text.trim()
  const changes: OutboxChange[] = []
  if (rating !== undefined) changes.push({ kind: 'rating', payload: { rating } })
  if (form.sendProgress) changes.push(...progressChanges(await currentProgress(bookUuid), true))
  if (text)
    changes.push({ kind: 'review', payload: { text, hasSpoilers: asReview && form.hasSpoilers, asReview } })
  await enqueueChanges(bookUuid, ...changes)
  if (rating !== undefined) await updateTracking(dispatch, bookUuid, { rating })
}
