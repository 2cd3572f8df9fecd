import type { Clip } from '#app/lib/publication/manifests.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { db } from '#app/database/handles.ts'

/* What was learned from a book's files when it was opened; null until then. */

/** Of a readaloud that was made on this device. */
export async function getOverlayClipsForBook(bookUuid: string): Promise<Clip[] | null> {
  const row = await db
    .selectFrom('readaloud')
    .select('clips')
    .where('bookUuid', '=', bookUuid)
    .where('generated', '=', 'true')
    .executeTakeFirst()
  return row?.clips ?? null
}

/** Where its pages begin. */
export async function getPositionsForBook(
  bookUuid: string,
  table: 'ebook' | 'readaloud',
): Promise<Locator[] | null> {
  const row = await db
    .selectFrom(table)
    .select('positions')
    .where('bookUuid', '=', bookUuid)
    .executeTakeFirst()
  return row?.positions ?? null
}
