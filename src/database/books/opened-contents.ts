import { getLocalBookExtractedUrl } from '#app/core/files/storage-layout.ts'
import { closePublication, getPositions, openPublication } from '#app/core/native/native-player.ts'
import { db } from '#app/database/handles.ts'
import { readRow } from '#app/database/read-row.ts'
import { updateRows } from '#app/database/update-rows.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { Clip } from '#app/lib/publication/manifests.ts'
import { files } from '#app/platform/storage/files.ts'

/* Data that was read from a book's files when it was opened. Null before that. */

/** The clips of a readaloud that was made on this device. */
export async function getOverlayClipsForBook(bookUuid: string): Promise<Clip[] | null> {
  const row = await readRow('readaloud', { bookUuid, generated: 'true' }, 'clips')
  return row?.clips ?? null
}

async function countPositions(bookUuid: string, table: 'ebook' | 'readaloud'): Promise<Locator[] | null> {
  const folder = getLocalBookExtractedUrl(bookUuid, table)
  if (!(await files.exists(folder))) return null
  // Under another key, because the reader may use the book's uuid
  const key = `${bookUuid}:${table}:positions`
  try {
    await openPublication(key, folder)
    const positions = await getPositions(key)
    await updateRows(db, table, { bookUuid }, { positions: JSON.stringify(positions) })
    return positions
  } finally {
    await closePublication(key)
  }
}

/** The locators at which the book's pages begin. */
export async function getPositionsForBook(
  bookUuid: string,
  table: 'ebook' | 'readaloud',
): Promise<Locator[] | null> {
  const row = await readRow(table, { bookUuid }, 'positions')
  return row?.positions ?? (row ? countPositions(bookUuid, table) : null)
}
