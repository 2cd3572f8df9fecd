import type { ChangedId } from '#app/database/books/changed-ids.ts'
import { db } from '#app/database/handles.ts'
import type { BookOrbitBook } from '#app/services/bookorbit/records.ts'
import { readOrbitCache, writeOrbitCache } from '#app/services/bookorbit/state-cache.ts'
import { annotationRows, type OrbitAnnotationEdit } from './annotation-rows.ts'
import { parseAnnotation } from './annotations.ts'
import { fileFor, fileKind } from './mapping.ts'
import { cachedBookOrbitBook } from './queries.ts'

const textFormats = ['readaloud', 'ebook'] as const

/**
 * Makes the highlights be sent again. The server has none under the new id, so the next sync would delete them here.
 */
async function sendHighlightsAgain(bookUuid: string, book: BookOrbitBook): Promise<void> {
  const format = textFormats.find((each) => book.files.some((file) => fileKind(file) === each))
  for (const { uuid, remoteJson, pending, version } of await annotationRows(bookUuid)) {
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

/** Keeps a downloaded file if the server has the same one under the new id. */
async function keepDownloadedFile(serverUuid: string, from: number, book: BookOrbitBook): Promise<void> {
  const former = await cachedBookOrbitBook(serverUuid, from)
  for (const format of textFormats) {
    const kind = `download-file:${format}`
    const fileId = await readOrbitCache(serverUuid, from, kind)
    const size = former?.files.find(({ id }) => id === fileId)?.sizeBytes
    const same = size && book.files.find((file) => fileKind(file) === format && file.sizeBytes === size)
    if (same) await writeOrbitCache(serverUuid, book.id, kind, same.id)
  }
}

/** Moves everything that is stored under a book's BookOrbit id to its new id. */
export async function moveBookOrbitState(serverUuid: string, { uuid, from, to }: ChangedId): Promise<void> {
  const book = await cachedBookOrbitBook(serverUuid, Number(to))
  if (!book) return
  await keepDownloadedFile(serverUuid, Number(from), book)
  await sendHighlightsAgain(uuid, book)
}
