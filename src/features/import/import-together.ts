import { partition } from 'es-toolkit/array'
import pLimit from 'p-limit'
import { logger } from '#app/core/logging/logger.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { isAudioFile } from '#app/lib/files/file-extensions.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { audioFiles } from '#app/platform/storage/audio-files.ts'
import { type LocalFile, pickFolder } from '#app/platform/storage/document-picker.ts'
import { imports } from '#app/platform/storage/imports.ts'
import { CAN_PICK_FOLDERS } from '#app/platform/system.ts'
import { bookImported } from '#app/store/actions.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { importAudiobook } from './import-audiobook.ts'
import { countInBatch, noteRefused } from './import-batch.ts'
import { importEbook } from './import-ebook.ts'
import {
  arrivalProblem,
  discardFiles,
  type IncomingFile,
  sendBook,
  sendFiles,
  sendSingleFile,
} from './inbox.ts'
import { refusalByName, refusalOfOtherKind } from './refusals.ts'
import { describe, importActionFor } from './route-import.ts'
import {
  type Book,
  divideIntoBooks,
  groupFiles,
  isHidden,
  nameOf,
  sortOut,
  type TrackGroup,
  type TrackTags,
} from './sort-into-books.ts'
import { inOrderOfNames } from './track-names.ts'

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
      ...refusalOfOtherKind(nameOf(file)),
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
  const { payload } = action
  if (bookImported.match(action)) await importEbook(action.payload, dispatch)
  else if ('mode' in payload && payload.mode === 'file')
    await audiobooks(() => importAudiobook(payload, dispatch))
}

const NO_TAGS: TrackTags = { album: null, seconds: 0, hasChapters: false }
async function readTags({ uri, path, arrival }: IncomingFile): Promise<TrackTags> {
  if (await arrival) return NO_TAGS
  try {
    return await audioFiles.readAudioTags(uri, path)
  } catch (error) {
    logger.warn('[import] could not read the tags of a track', errorText(error))
    return NO_TAGS
  }
}
async function importBook({ name, isSingle, tracks }: Book<IncomingFile>, dispatch: AppDispatch) {
  if (!(await haveArrived(tracks))) return
  if (isSingle) await importArrived(tracks[0]!, dispatch)
  else await audiobooks(() => importAudiobook({ mode: 'tracks', name, tracks, source: 'batch' }, dispatch))
}
async function booksIn(group: TrackGroup<IncomingFile>): Promise<Book<IncomingFile>[]> {
  const tags = new Map<IncomingFile, TrackTags>()
  for (const track of group.tracks) tags.set(track, await readTags(track))
  return divideIntoBooks(group, (track) => tags.get(track)!)
}
async function importGroup(group: TrackGroup<IncomingFile>, dispatch: AppDispatch): Promise<void> {
  const [first, ...others] = await booksIn(group)
  // The first one is already counted
  await Promise.all([
    importBook(first!, dispatch),
    ...others.map((book) => countInBatch(dispatch, () => importBook(book, dispatch))),
  ])
}

/** Files that are refused for their names aren't sent, but stay in the inbox's list until the user has read about them. */
function refuseByName(files: readonly { path: string; uri: string }[]): void {
  for (const file of files)
    noteRefused({ name: nameOf(file), ...refusalByName(nameOf(file)), urls: [file.uri] })
}

/** Imports files that arrive together in the background, each as soon as it is complete. */
async function importIncoming(files: readonly IncomingFile[], dispatch: AppDispatch): Promise<void> {
  // The end of a batch shows what was refused
  if (!files.length) return countInBatch(dispatch, () => Promise.resolve())
  const { single, groups } = groupFiles(files)
  await Promise.all([
    ...single.map((file) =>
      countInBatch(dispatch, async () => {
        if (await haveArrived([file])) await importArrived(file, dispatch)
      }),
    ),
    ...groups.map((group) => countInBatch(dispatch, () => importGroup(group, dispatch))),
  ])
}

async function importTogether(found: readonly LocalFile[], dispatch: AppDispatch): Promise<void> {
  const { wanted, unreadable } = sortOut(found)
  if (!wanted.length && !unreadable.length)
    return void showAlert(
      'No books found',
      "That folder doesn't contain any EPUB or audio files (m4b, m4a, mp3, …).",
    )
  const uris = unreadable.length ? await imports.announceFiles(unreadable.map(({ path }) => path)) : []
  const incoming = wanted.length ? await sendFiles(wanted) : []
  refuseByName(unreadable.map(({ path }, index) => ({ path, uri: uris[index]! })))
  await importIncoming(incoming, dispatch)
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

/** Returns whether the user wants one audiobook of these tracks, if they seem to be several. Null means neither. */
async function isOneBook(folder: string, tracks: readonly IncomingFile[]): Promise<boolean | null> {
  const { single, groups } = groupFiles(tracks)
  const count = single.length + (await Promise.all(groups.map(booksIn))).flat().length
  if (count === 1) return true
  const answer = await showAlert(
    'Several Audiobooks?',
    `“${folder}” seems to hold ${count} audiobooks. Import them one by one, or all tracks as one audiobook?`,
    [{ text: 'One by One' }, { text: 'As One' }, { text: 'Cancel', style: 'cancel' }],
  )
  return answer === 'Cancel' ? null : answer === 'As One'
}

/** Imports the folder that the user picks as an audiobook. */
export async function importFolder(dispatch: AppDispatch, forBook?: string): Promise<void> {
  try {
    const picked = CAN_PICK_FOLDERS ? await pickFolder() : null
    if (!picked) return
    const audio = picked.filter(({ path }) => isAudioFile(path) && !isHidden(path))
    if (!audio.length)
      return void showAlert(
        'No audio files found',
        "That folder doesn't contain any audio files (m4b, m4a, mp3, …).",
      )
    const sent = await sendBook(audio)
    if (!sent) return
    const tracks = inOrderOfNames(sent, ({ path }) => path)
    const name = tracks[0]!.path.split('/')[0]!
    const isOne = forBook ? true : await isOneBook(name, tracks)
    if (isOne) await importAudiobook({ mode: 'tracks', name, tracks, forBook }, dispatch)
    else if (isOne === null) await discardFiles(tracks.map(({ uri }) => uri))
    else await importIncoming(tracks, dispatch)
  } catch (error) {
    logger.error('[import] could not take in a folder', error)
    void showAlert('Import failed', arrivalProblem(error))
  }
}

/** Continues with the files that an earlier page or run left in the inbox, and reports those that never arrived. */
export async function resumeImports(dispatch: AppDispatch): Promise<void> {
  const groups = await imports.waitingFiles()
  await Promise.all(
    groups.map((files) => {
      const [wanted, unreadable] = partition(files, (file) => sortOut([file]).wanted.length > 0)
      refuseByName(unreadable)
      return importIncoming(
        wanted.map(({ uri, path, problem }) => ({
          uri,
          path,
          arrival: Promise.resolve(problem && interruptions[problem]),
        })),
        dispatch,
      )
    }),
  )
}
const interruptions = {
  missing: "It hadn't arrived when Lectern Voduro was closed. Add it again.",
  tooOften: 'Lectern Voduro was closed several times while it was imported.',
}
