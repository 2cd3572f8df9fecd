import pLimit from 'p-limit'
import { getBookDirUrl, getLocalBookExtractedUrl } from '#app/core/files/storage-layout.ts'
import { logger } from '#app/core/logging/logger.ts'
import { deleteBook } from '#app/database/books/book-removal.ts'
import { createBook, type NewBook } from '#app/database/books/books.ts'
import { getLocalContentKeyMatches } from '#app/database/books/lookups.ts'
import { db } from '#app/database/handles.ts'
import { getStatusByName } from '#app/database/shelves/statuses.ts'
import { deleteLocalBookFiles, moveBookFormatFiles } from '#app/database/storage/book-files.ts'
import { markFilesShelfDirty } from '#app/database/storage/files-shelf-marks.ts'
import { errorText } from '#app/lib/error-text.ts'
import { files } from '#app/platform/storage/files.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'
import type { ImportedFile } from '#app/store/actions.ts'

/** The same file picked twice has the same key, even through two URLs. */
export const importKeyFor = ({ url, name, size }: ImportedFile): string =>
  name && size && size > 0 ? `${name}|${size}` : url

/** Recognises the file when it is imported again, here or on another device. */
export async function localContentKeyFor(url: string): Promise<string | null> {
  try {
    const { md5 } = await files.information(url, { md5: true })
    return md5 ? `local:${md5}` : null
  } catch (error) {
    logger.warn('[localContentKey] could not hash the imported file', errorText(error))
    return null
  }
}

/** The book that holds this content already. Earlier imports without a downloaded format are removed. */
async function existingImportOf(contentKey: string | null | undefined): Promise<string | null> {
  const matches = contentKey ? await getLocalContentKeyMatches(contentKey) : []
  for (const { uuid } of matches.filter(({ downloaded }) => !downloaded)) {
    logger.info('[import] an earlier import has no files left; replacing it')
    await deleteLocalBookFiles(uuid)
    await deleteBook(uuid)
  }
  return matches.find(({ downloaded }) => downloaded)?.uuid ?? null
}

/** A book whose files vanished from the disk takes those of the repeated import, and so keeps its place and marks. */
async function restoreMissingFiles(existing: string, imported: NewBook): Promise<void> {
  const format = imported.audiobook ? 'audiobook' : imported.readaloud ? 'readaloud' : 'ebook'
  if (await files.exists(getLocalBookExtractedUrl(existing, format))) return
  await moveBookFormatFiles(imported.book.uuid, existing, format)
  const cover = imported.book.ebookCoverLocalPath ?? imported.book.audiobookCoverLocalPath
  if (!cover) return
  const to = getBookDirUrl(existing) + cover.split('/').at(-1)
  if (!(await files.exists(to))) await files.moveAsync({ from: dataDirectory + cover, to })
}

/** Two copies of one file under different names must not both pass the check for a repeat. */
const oneAtATime = pLimit(1)

/** Writes the book unless its content is in the library already. Returns the uuid of the book that holds it. */
export const saveImportedBook = (imported: NewBook): Promise<string> =>
  oneAtATime(async () => {
    const { book, ...relations } = imported
    const existing = await existingImportOf(book.localContentKey)
    if (existing) {
      await restoreMissingFiles(existing, imported)
      return existing
    }
    const unread = await getStatusByName('Unread')
    await db
      .transaction()
      .execute((transaction) => createBook(book, { ...relations, status: unread?.uuid }, transaction))
    markFilesShelfDirty()
    return book.uuid
  })
