import { sortBy } from 'es-toolkit/array'
import pLimit from 'p-limit'
import { lastSegmentOf } from '#app/lib/files/file-extensions.ts'
import { sendToInbox } from '#app/platform/bridge/device.ts'
import { PART_BYTES } from '#app/platform/bridge/uploads.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import type { LocalFile } from '#app/platform/storage/document-picker.ts'
import { files } from '#app/platform/storage/files.ts'
import { cacheDirectory } from '#app/platform/storage/folders.ts'
import { imports } from '#app/platform/storage/imports.ts'
import { finishImportProgress, startImportProgress } from './import-progress.ts'
import { diskFailureMessage, refusalOfOtherKind } from './refusals.ts'

/*
 * Sends files to the device's inbox, where they stay until their import has ended. After a reload or a crash, the next
 * launch continues with them.
 */

/** A file that is in the inbox or is being sent there. */
export type IncomingFile = {
  uri: string
  path: string
  /** Resolves once the file has arrived to null, or to the reason why it never will. */
  arrival: Promise<string | null>
}

/** Many more than the browser sends at once, so that it never waits while the page is drawing the first books. */
const lanes = pLimit(64)
/** One large file at a time: its parts use four of the browser's six connections, and covers need some too. */
const lanesOfLarge = pLimit(1)
/**
 * The number of small books that are sent first, so that some appear at once. The largest follow, which take longest to
 * unpack.
 */
const firstOnes = 4
function inSendingOrder<T extends { size: number }>(all: readonly T[]): T[] {
  const bySize = sortBy(all, ['size'])
  return [...bySize.slice(0, firstOnes), ...bySize.slice(firstOnes).toReversed()]
}

/** Returns why a file hasn't arrived, in words for the user. */
export const arrivalProblem = (error: unknown): string =>
  diskFailureMessage(error) ?? "The file couldn't be read from your computer."

/** Sends files to the inbox. Until all have arrived, the browser asks before it leaves the page. */
export async function sendFiles(found: readonly LocalFile[]): Promise<IncomingFile[]> {
  // A Mac takes letters with accents apart
  const paths = found.map(({ path }) => path.normalize())
  const uris = await imports.announceFiles(paths)
  const askToStay = (leaving: Event) => leaving.preventDefault()
  addEventListener('beforeunload', askToStay)
  // Read once, because the browser looks at the disk for it each time, and the page waits
  const sized = found.map(({ file }, index) => ({
    file,
    size: file.size,
    path: paths[index]!,
    uri: uris[index]!,
  }))
  const incoming = inSendingOrder(sized).map(({ file, size, path, uri }) => ({
    uri,
    path,
    arrival: (size > PART_BYTES ? lanesOfLarge : lanes)(() => sendToInbox(file, uri)).then(
      () => null,
      arrivalProblem,
    ),
  }))
  void Promise.all(incoming.map(({ arrival }) => arrival)).then(() =>
    removeEventListener('beforeunload', askToStay),
  )
  return incoming
}

const isDownload = (url: string) => url.startsWith(cacheDirectory)

/** Moves files that the app has downloaded into the inbox. Returns their new addresses. */
export const keepDownloads = (downloads: { uri: string; path: string }[]): Promise<string[]> =>
  imports.adoptFiles(downloads)
/** Moves a downloaded file into the inbox. Any other file isn't moved. */
export async function keepDownload(url: string, name?: string | null): Promise<string> {
  if (!isDownload(url)) return url
  const [kept] = await keepDownloads([{ uri: url, path: name ?? lastSegmentOf(url) }])
  return kept!
}

/** Removes the files after an import, successful or not. Files that don't belong to the app stay. Never rejects. */
export async function discardFiles(urls: readonly string[]): Promise<void> {
  await Promise.allSettled([
    imports.discardFiles([...urls]),
    ...urls.filter(isDownload).map((url) => files.deleteAsync(url, { idempotent: true })),
  ])
}

/** Sends the files of one book. Shows a message and returns null when one of them can't be read. */
export async function sendBook(found: readonly LocalFile[]): Promise<IncomingFile[] | null> {
  const sent = await sendFiles(found)
  const id = sent[0]!.uri
  // A large audiobook takes a while, and one would drop it again
  startImportProgress(id, { showPill: true })
  const problem = (await Promise.all(sent.map(({ arrival }) => arrival))).find(Boolean)
  finishImportProgress(id)
  if (!problem) return sent
  await discardFiles(sent.map(({ uri }) => uri))
  const refusal = refusalOfOtherKind(found[0]!.path)
  void showAlert(refusal?.title ?? 'Import failed', refusal?.message ?? problem)
  return null
}

/** The same for a single file. Returns its URL in the inbox. */
export const sendSingleFile = async (found: LocalFile): Promise<string | null> =>
  (await sendBook([found]))?.[0]!.uri ?? null
