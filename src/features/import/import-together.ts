import pLimit from 'p-limit'
import { logger } from '#app/core/logging/logger.ts'
import { errorText } from '#app/lib/error-text.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { audioFiles } from '#app/platform/storage/audio-files.ts'
import type { LocalFile } from '#app/platform/storage/document-picker.ts'
import { imports } from '#app/platform/storage/imports.ts'
import { bookImported } from '#app/store/actions.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { importAudiobook } from './import-audiobook.ts'
import { countInBatch, noteRefused } from './import-batch.ts'
import { importEbook } from './import-ebook.ts'
import { arrivalProblem, type IncomingFile, sendFiles, sendSingleFile } from './inbox.ts'
import { describe, importActionFor } from './route-import.ts'
import { commonName, isWanted, sortIntoAlbums, sortIntoBooks } from './sort-into-books.ts'

const nameOf = ({ path }: IncomingFile) => path.split('/').at(-1)!

/**
 * Returns whether all files have arrived. Otherwise none is imported, because an incomplete audiobook would look
 * complete.
 */
async function haveArrived(files: readonly IncomingFile[]): Promise<boolean> {
  const problems = await Promise.all(files.map(({ arrival }) => arrival))
  if (!problems.some(Boolean)) return true
  for (const [index, file] of files.entries())
    noteRefused({
      name: nameOf(file),
      title: 'Import failed',
      message: problems[index] ?? othersMissing,
      urls: [file.uri],
    })
  return false
}
const othersMissing = "Other tracks that came with it didn't arrive. Add all of them again."

/** Audiobooks are imported two at a time: with more, they would only wait for the disk. */
const audiobooks = pLimit(2)

async function importArrived(file: IncomingFile, dispatch: AppDispatch): Promise<void> {
  const request = { url: file.uri, name: nameOf(file), source: 'batch' } as const
  const action = importActionFor(await describe(request), request)
  if (bookImported.match(action)) await importEbook(action.payload, dispatch)
  else await audiobooks(() => importAudiobook(action.payload, dispatch))
}

const importTracks = (name: string, tracks: readonly IncomingFile[], dispatch: AppDispatch) =>
  audiobooks(() => importAudiobook({ mode: 'tracks', name, tracks, source: 'batch' }, dispatch))

const albumOf = async ({ uri }: IncomingFile) => {
  try {
    return (await audioFiles.readAudioMetadata(uri, null)).albumTitle?.trim().toLowerCase() ?? ''
  } catch (error) {
    logger.warn('[import] could not read the tags of a track', errorText(error))
    return ''
  }
}
async function importLooseTracks(tracks: readonly IncomingFile[], dispatch: AppDispatch): Promise<void> {
  if (!(await haveArrived(tracks))) return
  const tagged = []
  for (const track of tracks) tagged.push({ track, name: nameOf(track), album: await albumOf(track) })
  const importBook = (book: IncomingFile[]) =>
    book.length > 1
      ? importTracks(commonName(book.map(nameOf)), book, dispatch)
      : importArrived(book[0]!, dispatch)
  // The first one is already counted
  await Promise.all(
    sortIntoAlbums(tagged).map((album, index) => {
      const book = album.map(({ track }) => track)
      return index ? countInBatch(dispatch, () => importBook(book)) : importBook(book)
    }),
  )
}

/** Imports files that arrive together in the background, each as soon as it is complete. */
async function importIncoming(files: readonly IncomingFile[], dispatch: AppDispatch): Promise<void> {
  const { single, folders, loose } = sortIntoBooks(files)
  await Promise.all([
    ...single.map((file) =>
      countInBatch(dispatch, async () => {
        if (await haveArrived([file])) await importArrived(file, dispatch)
      }),
    ),
    ...folders.map(({ name, tracks }) =>
      countInBatch(dispatch, async () => {
        if (await haveArrived(tracks)) await importTracks(name, tracks, dispatch)
      }),
    ),
    loose.length && countInBatch(dispatch, () => importLooseTracks(loose, dispatch)),
  ])
}

async function importTogether(found: readonly LocalFile[], dispatch: AppDispatch): Promise<void> {
  const wanted = found.filter(isWanted)
  if (wanted.length) return importIncoming(await sendFiles(wanted), dispatch)
  void showAlert('No books found', "That folder doesn't contain any EPUB or audio files (m4b, m4a, mp3, …).")
}

/**
 * Imports dropped files. A single file opens the import screen and then its book. Others are imported in the
 * background.
 */
export async function importDropped(
  dropped: Promise<readonly LocalFile[]>,
  dispatch: AppDispatch,
  open: (address: string) => void,
): Promise<void> {
  try {
    const files = await dropped
    const [file, ...others] = files
    if (!file || others.length || file.path.includes('/')) return await importTogether(files, dispatch)
    const address = await sendSingleFile(file)
    if (address) open(address)
  } catch (error) {
    logger.error('[import] could not take in what was dropped', error)
    void showAlert('Import failed', arrivalProblem(error))
  }
}

/** Continues with the files that an earlier page or run left in the inbox, and reports those that never arrived. */
export async function resumeImports(dispatch: AppDispatch): Promise<void> {
  const groups = await imports.waitingFiles()
  await Promise.all(
    groups.map((files) =>
      importIncoming(
        files.map(({ uri, path, problem }) => ({
          uri,
          path,
          arrival: Promise.resolve(problem && interruptions[problem]),
        })),
        dispatch,
      ),
    ),
  )
}
const interruptions = {
  missing: "It hadn't arrived when Lectern Voduro was closed. Add it again.",
  tooOften: 'Lectern Voduro was closed several times while it was imported.',
}
