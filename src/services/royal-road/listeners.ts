import { logger } from '#app/core/logging/logger.ts'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'
import { getStatus } from '#app/database/shelves/statuses.ts'
import { bookRecordEndpoints } from '#app/features/library/book-endpoints.ts'
import { speakSentenceChanged } from '#app/features/narration/speak/slice.ts'
import { isBookOpened } from '#app/features/playback/playback-slice.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { bookLocatorChanged } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import { getRoyalRoadFictionIdForBook, markRoyalRoadFictionRead } from './queries.ts'

export function startRoyalRoadListeners(): void {
  // By book uuid, so that turning the pages of other books causes no query
  const fictionIds = new Map<string, string | null>()

  // A story can have been followed again since the book was last open
  onAction(isBookOpened, ({ payload }) => void fictionIds.delete(payload.bookUuid))
  async function loadAhead(bookUuid: string, href: string) {
    try {
      if (!fictionIds.has(bookUuid)) fictionIds.set(bookUuid, await getRoyalRoadFictionIdForBook(bookUuid))
      const fictionId = fictionIds.get(bookUuid)
      if (!fictionId) return
      const { loadAheadOfVoduro } = await import('./book.ts')
      await loadAheadOfVoduro(bookUuid, fictionId, href)
    } catch (error) {
      logger.info(`[royalRoadReadAhead] ${syncErrorMessage(error)}`)
    }
  }
  onAction(bookLocatorChanged, ({ payload: { bookUuid, locator } }) => loadAhead(bookUuid, locator.href))
  // Whoever marks the book as finished has read its new chapters too. Reading to its end gives no place: chapters that were
  // published meanwhile are unread
  onAction(bookRecordEndpoints.endpoints.updateStatus.matchFulfilled, async ({ meta }) => {
    const { bookUuid, statusUuid, place } = meta.arg.originalArgs
    if (!place || (await getStatus(statusUuid)).name !== 'Completed') return
    for (const copy of await entryMemberUuidsOf(bookUuid)) {
      const fictionId = await getRoyalRoadFictionIdForBook(copy)
      if (fictionId) await markRoyalRoadFictionRead(fictionId)
    }
  })
  // A story is also read aloud without a reader
  onAction(speakSentenceChanged, ({ payload: { locator } }, store) => {
    const { bookUuid } = store.getState().speak
    return bookUuid ? loadAhead(bookUuid, locator.href) : undefined
  })
}
