import { getRoyalRoadFictionIdForBook } from '#app/services/royal-road/queries.ts'

/**
 * Adds the chapters that a followed story got since its book was last opened. Writes the whole book if its files are
 * missing. Returns whether the book has changed, or null if it isn't that of a followed story.
 */
export async function updateStoryBook(bookUuid: string): Promise<boolean | null> {
  const fictionId = await getRoyalRoadFictionIdForBook(bookUuid)
  return fictionId
    ? (await import('#app/services/royal-road/book.ts')).updateRoyalRoadBook(bookUuid, fictionId)
    : null
}
