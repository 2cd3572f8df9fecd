import { db } from '#app/database/handles.ts'
import { getRoyalRoadFictionIdForBook } from '#app/services/royal-road/queries.ts'

/**
 * Adds the chapters that a followed story got since its book was last opened. Writes the whole book if its files are
 * missing. Returns whether the book has changed, or null if it isn't that of a story.
 */
export async function updateStoryBook(bookUuid: string): Promise<boolean | null> {
  const fictionId = await getRoyalRoadFictionIdForBook(bookUuid)
  if (fictionId)
    return (await import('#app/services/royal-road/book.ts')).updateRoyalRoadBook(bookUuid, fictionId)
  const former = await db
    .selectFrom('book')
    .select('uuid')
    .where('uuid', '=', bookUuid)
    .where('localContentKey', 'like', 'royal-road:%')
    .executeTakeFirst()
  if (former) throw new Error("This story isn't followed any more. Follow it again to load its chapters.")
  return null
}
