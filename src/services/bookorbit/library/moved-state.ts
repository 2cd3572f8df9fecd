import type { ChangedId } from '#app/database/books/former-books.ts'
import { db } from '#app/database/handles.ts'
import type { BookOrbitBook } from '#app/services/bookorbit/records.ts'
import { writeOrbitCache } from '#app/services/bookorbit/state-cache.ts'
import { type AnnotationRow, annotationRows, type OrbitAnnotationEdit } from './annotation-rows.ts'
import { parseAnnotation } from './annotations.ts'
import { fileFor, fileKind } from './mapping.ts'
import { cachedBookOrbitBook } from './queries.ts'

const textFormats = ['readaloud', 'ebook'] as const

/** Makes highlights be sent again that the server has lost. Otherwise the next sync would delete them here. */
export async function sendHighlightsAgain(
  rows: readonly AnnotationRow[],
  book: BookOrbitBook,
): Promise<void> {
  const format = textFormats.find((each) => book.files.some((file) => fileKind(file) === each))
  for (const { uuid, remoteJson, pending, version } of rows) {
    const known = remoteJson ? parseAnnotation(remoteJson) : null
    const { cfi, text, color } = known ?? pending?.create ?? {}
    const row = db.updateTable('bookorbitAnnotation').where('uuid', '=', uuid)
    if (pending?.deleted || !cfi || !text || !color || !format) {
      await db.deleteFrom('bookorbitAnnotation').where('uuid', '=', uuid).execute()
      continue
    }
    const next: OrbitAnnotationEdit = {
      create: { cfi, text, color, bookFileId: fileFor(book, format).id },
      patch: { ...(known?.note && { note: known.note }), ...pending?.patch },
    }
    await row
      .set({
        remoteBookId: book.id,
        remoteId: null,
        remoteJson: null,
        pending: JSON.stringify(next),
        error: null,
        version: version + 1,
      })
      .execute()
  }
}

/**
 * Keeps a downloaded file if the server has the same one under the new id. What is stored there belongs to the book that
 * had the id before.
 */
async function keepDownloadedFile(serverUuid: string, bookUuid: string, book: BookOrbitBook): Promise<void> {
  await db
    .deleteFrom('bookorbitState')
    .where('serverUuid', '=', serverUuid)
    .where('bookId', '=', book.id)
    .execute()
  for (const format of textFormats) {
    const row = await db
      .selectFrom(format)
      .select('fileSizeBytes')
      .where('bookUuid', '=', bookUuid)
      .where('downloadStatus', '=', 'DOWNLOADED')
      .executeTakeFirst()
    const same = book.files.find(
      (file) => fileKind(file) === format && file.sizeBytes && file.sizeBytes === row?.fileSizeBytes,
    )
    if (same) await writeOrbitCache(serverUuid, book.id, `download-file:${format}`, same.id)
  }
}

/**
 * Moves everything that is stored under a book's BookOrbit id to its new id. Call it before the import, which replaces
 * the size of the downloaded file.
 */
export async function moveBookOrbitState(serverUuid: string, { uuid, to }: ChangedId): Promise<void> {
  const book = await cachedBookOrbitBook(serverUuid, Number(to))
  if (!book) return
  await keepDownloadedFile(serverUuid, uuid, book)
  await sendHighlightsAgain(await annotationRows(uuid), book)
}
