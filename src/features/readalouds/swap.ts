import { db } from '#app/database/handles.ts'

/**
 * A reader can have the readaloud of a book in place of its separate ebook and audiobook. When they asked for it is
 * noted until its download ends; null takes it back. Milliseconds since 1970.
 */
export async function setReadaloudSwapRequested(bookUuid: string, at: number | null): Promise<void> {
  await db.updateTable('readaloud').set({ swapRequestedAt: at }).where('bookUuid', '=', bookUuid).execute()
}
