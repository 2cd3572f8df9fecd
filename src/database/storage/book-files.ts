import { parentOf, pathSizeBytes } from '#app/core/files/file-operations.ts'
import {
  BOOKS_DIR,
  earlierArchiveUrl,
  getAudiobookTranscriptUrl,
  getBookDirUrl,
  getBooksDirectoryUrl,
  getBookStorageInfo,
  getLocalAudioBookCoverUrl,
  getLocalBookArchiveUrl,
  getLocalBookCoverUrl,
  getLocalBookExtractedUrl,
  getLocalBookFileUrl,
  getNarrationStagingDir,
  getReadaloudStagingDir,
  getReplacedRecordingUrl,
  hasBookStorageInfo,
  isChosenCover,
  removeBookStorageDir,
  setBookStorageDir,
  storedPath,
} from '#app/core/files/storage-layout.ts'
import { logger } from '#app/core/logging/logger.ts'
import { closePublicationIn } from '#app/core/native/native-player.ts'
import { BOOK_FORMATS } from '#app/database/book-formats.ts'
import { isDownloaded } from '#app/database/entries/bookorbit-libraries.ts'
import { db } from '#app/database/handles.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { updateRows } from '#app/database/update-rows.ts'
import { ExplainedError } from '#app/lib/errors/failure-code.ts'
import { lastSegmentOf } from '#app/lib/files/file-extensions.ts'
import { linkedReadalongNative } from '#app/platform/speech/recognition.ts'
import { files } from '#app/platform/storage/files.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'
import { markFilesShelfDirty } from './files-shelf-marks.ts'

/* Copies, moves and deletes the files of a book. What was at the new place is replaced once everything is there. */

const ensure = (folder: string) => files.makeDirectoryAsync(folder, { intermediates: true })
const remove = (path: string) => files.deleteAsync(path, { idempotent: true })
async function copy(from: string, to: string): Promise<void> {
  await ensure(parentOf(to))
  await files.copyAsync({ from, to })
}
/** Returns false when there is nothing to move. */
async function move(from: string, to: string): Promise<boolean> {
  if (!(await files.exists(from))) return false
  await ensure(parentOf(to))
  await files.moveAsync({ from, to })
  return true
}

export const BOOKS_AWAY_MESSAGE =
  "The folder with your books can't be found. Connect its disk, then try again."
export class BooksAwayError extends ExplainedError {
  override name = 'BooksAwayError'
  constructor() {
    super('unreachable', BOOKS_AWAY_MESSAGE)
  }
}
/** This file is only in the right folder. When the disk is away, another one can be in its place, even with new books. */
const booksFolderMark = () => `${getBooksDirectoryUrl()}.lectern-books`
const BOOKS_TO_LOOK_FOR = 50
/** Without the mark, such as in a library of an earlier version, the folder is known by the books in it. */
async function isWithMostBooks(): Promise<boolean> {
  const downloaded = await db
    .selectFrom('book')
    .select('uuid')
    .where(isDownloaded('book'))
    .orderBy('uuid')
    .limit(BOOKS_TO_LOOK_FOR)
    .execute()
  const folders = downloaded.flatMap(({ uuid }) => (hasBookStorageInfo(uuid) ? getBookDirUrl(uuid) : []))
  const found = await Promise.all(folders.map(files.exists))
  return found.filter(Boolean).length * 2 >= folders.length
}
async function markBooksFolder(): Promise<void> {
  await ensure(getBooksDirectoryUrl())
  await files.writeText(booksFolderMark(), '')
}
/** Throws when the disk with all books is away. Ask this before a missing file changes what is stored about a book. */
export async function requireBooksFolder(): Promise<void> {
  if (await files.exists(booksFolderMark())) return
  if (!(await isWithMostBooks())) throw new BooksAwayError()
  await markBooksFolder()
}
/** Files that are deleted while the disk is away would stay on it for ever. */
export const areBooksAway = (): Promise<boolean> =>
  requireBooksFolder().then(
    () => false,
    () => true,
  )
/** Call this before a new book is stored. It throws in the same case, but makes the folder again if it was deleted. */
export async function prepareBooksFolder(): Promise<void> {
  const folder = getBooksDirectoryUrl()
  // A disk that is away leaves an empty folder or a broken link, in whose place no folder can be made
  const isMade =
    !(await files.exists(folder)) &&
    (await files.makeDirectoryAsync(folder).then(
      () => true,
      () => false,
    ))
  await (isMade ? markBooksFolder() : requireBooksFolder())
}

export const ensureBookDirectory = (bookUuid: string): Promise<void> => ensure(getBookDirUrl(bookUuid))

/** Without the archive. */
export const copyEbookToReadaloud = (bookUuid: string): Promise<void> =>
  copy(getLocalBookExtractedUrl(bookUuid, 'ebook'), getLocalBookExtractedUrl(bookUuid, 'readaloud'))

export const copyEbookToStaging = (bookUuid: string): Promise<void> =>
  copy(getLocalBookExtractedUrl(bookUuid, 'ebook'), getReadaloudStagingDir(bookUuid))
export async function commitReadaloudStaging(bookUuid: string): Promise<void> {
  const staged = getReadaloudStagingDir(bookUuid)
  if (!(await move(staged, getLocalBookExtractedUrl(bookUuid, 'readaloud'))))
    throw new Error(`There is no finished narration to put in place: ${staged}`)
}
/** Does nothing for a deleted book, which has no folder. */
export async function discardStaging(bookUuid: string): Promise<void> {
  if (hasBookStorageInfo(bookUuid)) await remove(getNarrationStagingDir(bookUuid))
}

/**
 * Earlier versions kept one file of a chosen cover for all linked copies. Those that stay get their own before its folder
 * is deleted.
 */
async function keepCoversOfCopies(bookUuid: string): Promise<void> {
  const { dir } = getBookStorageInfo(bookUuid)
  const names = await files.list(getBookDirUrl(bookUuid)).catch(() => [])
  for (const path of names.map((name) => `${dir}/${name}`).filter(isChosenCover))
    for (const column of ['ebookCoverLocalPath', 'audiobookCoverLocalPath'] as const) {
      const copies = await db
        .selectFrom('book')
        .select('uuid')
        .where(column, '=', path)
        .where('uuid', '<>', bookUuid)
        .execute()
      for (const { uuid } of copies.filter((each) => hasBookStorageInfo(each.uuid))) {
        const to = getBookDirUrl(uuid) + path.slice(dir.length + 1)
        await copy(dataDirectory + path, to)
        await updateRows(db, 'book', { uuid }, { [column]: storedPath(to) })
      }
    }
}

/** Deletes the files of one format, or all of the book's. */
export async function deleteLocalBookFiles(bookUuid: string, format?: BookFormat): Promise<void> {
  if (!hasBookStorageInfo(bookUuid)) return
  markFilesShelfDirty()
  if (format) {
    const archive = getLocalBookArchiveUrl(bookUuid, format)
    // Includes the files of an unfinished download
    const archives = [archive, `${archive}.part`, earlierArchiveUrl(archive)]
    const recordings = format === 'readaloud' ? [getReplacedRecordingUrl(bookUuid)] : []
    const folder = getLocalBookExtractedUrl(bookUuid, format)
    const removed = await Promise.allSettled([folder, ...recordings, ...archives].map(remove))
    // Another format may still be here, and must be opened from its own folder
    await closePublicationIn(bookUuid, folder)
    const failed = removed.find((one) => one.status === 'rejected')
    if (failed) throw failed.reason
    return
  }
  await keepCoversOfCopies(bookUuid).catch((error: unknown) =>
    logger.warn('Failed to keep the covers of linked copies', error),
  )
  try {
    // A minute that is being recognised would make the folder again
    const transcript = getAudiobookTranscriptUrl(bookUuid)
    await linkedReadalongNative?.clearBookTranscript(bookUuid, transcript).catch(() => {})
    await remove(getBookDirUrl(bookUuid))
  } catch (error) {
    logger.warn('Failed to delete a book folder', error)
  } finally {
    removeBookStorageDir(bookUuid)
  }
}

/**
 * Deletes what was downloaded of a book that may come back. A cover that the user chose for it stays, and what was
 * recognised in its audiobook, which can have taken hours.
 */
export async function deleteDownloadedFiles(bookUuid: string): Promise<void> {
  if (!hasBookStorageInfo(bookUuid)) return
  const names = await files.list(getBookDirUrl(bookUuid)).catch(() => [])
  const transcript = lastSegmentOf(getAudiobookTranscriptUrl(bookUuid))
  if (!names.some((name) => name === transcript || isChosenCover(`/${name}`)))
    return deleteLocalBookFiles(bookUuid)
  for (const format of BOOK_FORMATS) await deleteLocalBookFiles(bookUuid, format)
}

/** Does so for books that left their source, often thousands, of which few have a folder. */
export async function deleteDepartedFiles(bookUuids: readonly string[]): Promise<void> {
  const housed = bookUuids.filter(hasBookStorageInfo)
  const pathOf = (uuid: string) => getBookStorageInfo(uuid).dir.split('/')
  for (const [parent, uuids] of Map.groupBy(housed, (uuid) => pathOf(uuid).slice(0, -1).join('/'))) {
    const names = new Set(await files.list(dataDirectory + parent).catch(() => []))
    for (const uuid of uuids) if (names.has(pathOf(uuid).at(-1)!)) await deleteDownloadedFiles(uuid)
  }
}

/** Finds what `deleteDownloadedFiles` left for books that come back. Their source may have another name and id now. */
export async function findFormerFolders(bookUuids: Iterable<string>): Promise<void> {
  const wanted = new Set(bookUuids)
  const namesIn = (dir: string) => files.list(dataDirectory + dir).catch(() => [])
  for (const source of await namesIn(BOOKS_DIR))
    for (const name of await namesIn(`${BOOKS_DIR}/${source}`)) {
      const uuid = /[[(]([^[(]+)[\])]$/.exec(name)?.[1]
      if (uuid && wanted.has(uuid)) setBookStorageDir(uuid, `${BOOKS_DIR}/${source}/${name}`)
    }
}

/** Moves a format to another copy of the book. Returns true when there was something to move. */
export async function moveBookFormatFiles(from: string, to: string, format: BookFormat): Promise<boolean> {
  // In this order, because a book that was just imported is unpacked when its folder is requested, and needs its
  // archive for that
  const folder = getLocalBookExtractedUrl(from, format)
  const extracted = await move(folder, getLocalBookExtractedUrl(to, format))
  if (extracted) await closePublicationIn(from, folder)
  // The transcript took hours, and belongs to these tracks
  if (format === 'audiobook' && extracted)
    await move(getAudiobookTranscriptUrl(from), getAudiobookTranscriptUrl(to))
  const archive = await move(getLocalBookArchiveUrl(from, format), getLocalBookArchiveUrl(to, format))
  return archive || extracted
}

/** Makes a file the book's cover, unless another has replaced `held` since: the user may have chosen one. */
export const replaceCover = (
  bookUuid: string,
  column: 'ebookCoverLocalPath' | 'audiobookCoverLocalPath',
  held: string | null,
  uri: string,
) =>
  db
    .updateTable('book')
    .set({ [column]: storedPath(uri) })
    .where('uuid', '=', bookUuid)
    .where(column, 'is', held)
    .execute()

/** Gives another copy the covers that it lacks. */
export async function adoptBookCovers(from: string, to: string): Promise<void> {
  for (const [column, cover] of [
    ['ebookCoverLocalPath', getLocalBookCoverUrl],
    ['audiobookCoverLocalPath', getLocalAudioBookCoverUrl],
  ] as const)
    try {
      const [found, taken] = await Promise.all([files.exists(cover(from)), files.exists(cover(to))])
      if (!found || taken) continue
      await copy(cover(from), cover(to))
      await replaceCover(to, column, null, cover(to))
    } catch (error) {
      logger.warn('Failed to adopt book cover', error)
    }
}

export async function getDownloadedBytes(
  bookUuid: string,
  format: BookFormat,
  fresh = false,
): Promise<number> {
  const [extracted, archive] = await Promise.all([
    pathSizeBytes(getLocalBookExtractedUrl(bookUuid, format), fresh),
    pathSizeBytes(getLocalBookArchiveUrl(bookUuid, format), fresh),
  ])
  return extracted + archive
}
export const readBookFile = (bookUuid: string, format: BookFormat, href: string): Promise<string> =>
  files.readText(getLocalBookFileUrl(bookUuid, format, href))
