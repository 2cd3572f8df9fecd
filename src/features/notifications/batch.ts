import { logger } from '#app/core/logging/logger.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import type { ServerNewBooks } from './new-book-texts.ts'
import { postAggregatedNewBooksNotification } from './posting.ts'

/** While a batch is open, the new books of all servers are collected for one notification. */
let batch: ServerNewBooks[] | null = null

export function beginNotificationBatch(): void {
  batch = []
}
export const isNotificationBatchActive = (): boolean => batch !== null

export function addToNotificationBatch(group: ServerNewBooks): void {
  if (group.books.length) batch?.push(group)
}

export async function endNotificationBatch(): Promise<void> {
  const groups = batch ?? []
  batch = null
  await postAggregatedNewBooksNotification(groups).catch((error: unknown) =>
    logger.error(`[notifications] failed to post batched notification: ${errorText(error)}`),
  )
}
