import { getLocalBookArchiveUrl, getLocalBookExtractedUrl } from '#app/core/files/storage-layout.ts'
import { logger } from '#app/core/logging/logger.ts'
import type { NewBook } from '#app/database/books/books.ts'
import { db } from '#app/database/handles.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { namesSameBook } from '#app/features/linking/matching/titles.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { isAudioFile } from '#app/lib/files/file-extensions.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { files } from '#app/platform/storage/files.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { inOrderOfNames } from './track-names.ts'

/* An imported book whose file isn't on this device: it was restored from a backup, or its disk was away for a while. */

/** Editions differ by their pauses and credits; less than this is a part of the recording. */
const WHOLE_RECORDING = 0.9

/** Thrown when the user doesn't want the chosen file after all. */
export class ImportCancelledError extends Error {}

/**
 * Returns the book that takes an imported file: the one for which it was chosen, also when its content differs, as that
 * of a new edition does. The user decides when it seems to be another book or only a part. Null means a book of its own.
 */
export async function bookThatTakes(
  { book: { title, localContentKey }, audiobook }: NewBook,
  forBook: string | undefined,
): Promise<string | null> {
  const lacking = forBook
    ? await db
        .selectFrom('book')
        .leftJoin('audiobook', 'audiobook.bookUuid', 'book.uuid')
        .select(['title', 'localContentKey', 'durationSeconds'])
        .where('book.uuid', '=', forBook)
        .executeTakeFirst()
    : null
  if (!lacking) return null
  if (localContentKey && lacking.localContentKey === localContentKey) return forBook!
  const isPart = (audiobook?.durationSeconds ?? Infinity) < (lacking.durationSeconds ?? 0) * WHOLE_RECORDING
  if (!isPart && namesSameBook(lacking.title, title)) return forBook!
  const answer = await showAlert(
    'Use This File?',
    isPart
      ? `This recording of “${title}” is shorter than “${lacking.title}” was. Use it all the same, or add it as another book?`
      : `This file is called “${title}”. Use it for “${lacking.title}”, or add it as another book?`,
    [{ text: 'Use It' }, { text: 'Add Another Book' }, { text: 'Cancel', style: 'cancel' }],
  )
  if (answer === 'Cancel') throw new ImportCancelledError()
  return answer === 'Use It' ? forBook! : null
}

/**
 * Imports the files that lie in the book's own folder, if there are any. Returns whether the book has its format again.
 */
export async function takeFilesInFolder(
  dispatch: AppDispatch,
  bookUuid: string,
  format: BookFormat,
): Promise<boolean> {
  try {
    const options = { source: 'seed', forBook: bookUuid } as const
    if (format !== 'audiobook') {
      const url = getLocalBookArchiveUrl(bookUuid, format)
      if (!(await files.information(url)).size) return false
      const { importEbook } = await import('./import-ebook.ts')
      return (await importEbook({ url, ...options }, dispatch)) === bookUuid
    }
    const folder = getLocalBookExtractedUrl(bookUuid, format)
    const names = (await files.exists(folder)) ? (await files.list(folder)).filter(isAudioFile) : []
    const book = await db
      .selectFrom('book')
      .leftJoin('audiobook', 'audiobook.bookUuid', 'book.uuid')
      .select(['title', 'fileSizeBytes'])
      .where('book.uuid', '=', bookUuid)
      .executeTakeFirstOrThrow()
    const isWhole = (await files.information(folder)).size >= (book.fileSizeBytes ?? 0)
    if (!names.length || !isWhole) return false
    const tracks = inOrderOfNames(names, (name) => name).map((name) => ({
      uri: folder + encodeURIComponent(name),
      path: `${bookUuid}/${name}`,
      arrival: Promise.resolve(null),
    }))
    const { importAudiobook } = await import('./import-audiobook.ts')
    return (
      (await importAudiobook({ mode: 'tracks', name: book.title, tracks, ...options }, dispatch)) === bookUuid
    )
  } catch (error) {
    logger.warn('[import] could not look for files in the folder of a book', errorText(error))
    return false
  }
}
