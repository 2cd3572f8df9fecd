import { db } from '#app/database/handles.ts'

/**
 * Stores when the user asked to replace a book's separate ebook and audiobook by its readaloud, in milliseconds since
 * 1970. Null removes the request.
 */
export async function setReadaloudSwapRequested(bookUuid: string, at: number | null): Promise<void> {
  await db.updateTable('readaloud').set({ swapRequestedAt: at }).where('bookUuid', '=', bookUuid).execute()
}
