import { sortBy } from 'es-toolkit/array'
import pLimit from 'p-limit'
import { lastSegmentOf } from '#app/lib/file-extensions.ts'
import { errorText, isDiskFull } from '#app/lib/error-text.ts'
import { sendToInbox } from '#app/platform/bridge/device.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import type { LocalFile } from '#app/platform/storage/document-picker.ts'
import { files } from '#app/platform/storage/files.ts'
import { cacheDirectory } from '#app/platform/storage/folders.ts'
import { imports } from '#app/platform/storage/imports.ts'
import { DISK_FULL_MESSAGE } from './refusals.ts'

/*
 * The device keeps files in an inbox until their import has ended: after a reload or a crash, the next launch goes on
 * with them.
 */

/** A file that is on its way into the inbox, or there. */
export type IncomingFile = {
  uri: string
  path: string
  /** Resolves once the file has arrived: with null, or with the reason why it never will. */
  arrival: Promise<string | null>
}

/** More than the browser sends at once, so that it never waits for a page that is busy drawing. */
const lanes = pLimit(8)
/** A large file comes in slices, which take four of the six connections that a browser has, and covers need some too. */
const lanesOfLarge = pLimit(1)
const largeSize = 64 << 20
/** The first books are small, so that they show at once; the largest follow, which take longest to unpack. */
const firstOnes = 4
function inSendingOrder<T extends { file: File }>(all: readonly T[]): T[] {
  const bySize = sortBy(all, [({ file }) => file.size])
  return [...bySize.slice(0, firstOnes), ...bySize.slice(firstOnes).toReversed()]
}

/** Why a file of the reader's computer hasn't arrived, in words for the user. */
export const arrivalProblem = (error: unknown): string =>
  isDiskFull(errorText(error)) ? DISK_FULL_MESSAGE : "The file couldn't be read from your computer."

/** Sends files to the inbox. Until all are there, the browser asks before it leaves the page. */
export async function sendFiles(found: readonly LocalFile[]): Promise<IncomingFile[]> {
  const uris = await imports.announceFiles(found.map(({ path }) => path))
  const askToStay = (leaving: Event) => leaving.preventDefault()
  addEventListener('beforeunload', askToStay)
  const incoming = inSendingOrder(found.map((one, index) => ({ ...one, uri: uris[index]! }))).map(
    ({ file, path, uri }) => ({
      uri,
      path,
      arrival: (file.size > largeSize ? lanesOfLarge : lanes)(() => sendToInbox(file, uri)).then(
        () => null,
        arrivalProblem,
      ),
    }),
  )
  void Promise.all(incoming.map(({ arrival }) => arrival)).then(() =>
    removeEventListener('beforeunload', askToStay),
  )
  return incoming
}

const isDownload = (url: string) => url.startsWith(cacheDirectory)

/** Moves files that the app has downloaded into the inbox. Returns where they lie then. */
export const keepDownloads = (downloads: { uri: string; path: string }[]): Promise<string[]> =>
  imports.adoptFiles(downloads)
/** Any other file stays where it is. */
export async function keepDownload(url: string, name?: string | null): Promise<string> {
  if (!isDownload(url)) return url
  const [kept] = await keepDownloads([{ uri: url, path: name ?? lastSegmentOf(url) }])
  return kept!
}

/** For when an import has ended, well or not. Files that aren't the app's own stay. Never rejects. */
export async function discardFiles(urls: readonly string[]): Promise<void> {
  await Promise.allSettled([
    imports.discardFiles([...urls]),
    ...urls.filter(isDownload).map((url) => files.deleteAsync(url, { idempotent: true })),
  ])
}

/** Returns the file's URL in the inbox. Null when it can't be read, which it tells. */
export async function sendSingleFile(found: LocalFile): Promise<string | null> {
  const [file] = await sendFiles([found])
  const problem = await file!.arrival
  if (problem === null) return file!.uri
  await discardFiles([file!.uri])
  void showAlert('Import failed', problem)
  return null
}
