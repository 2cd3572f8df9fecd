import type { Locator } from '#app/lib/publication/locator.ts'
import { pathOf } from '../files/paths.ts'
import { folderUri } from '../folders.ts'
import { ask } from '../publications/ask.ts'
import { fetchRemoteBook, type RemoteBook } from '../publications/remote.ts'
import { forgetLinkedSentences } from '../recognition/ebook-sentences.ts'

/** The folder of every opened book. The app's uuid is the key: a book's own identifier isn't unique. */
const folders = new Map<string, string>()

function opened(uuid: string) {
  const folder = folders.get(uuid)
  if (folder === undefined) throw new Error(`The book ${uuid} is not open`)
  return { uuid, folder }
}

/** Reads the folder again each time, as some books grow on the disk. */
export async function openPublication(uuid: string, uri: string) {
  const folder = pathOf(uri)
  const manifest = await ask({ uuid, folder, afresh: true }, 'manifest')
  folders.set(uuid, folder)
  return manifest
}
async function fetchBook(token: string, book: RemoteBook) {
  return folderUri(await fetchRemoteBook(book, token))
}
/** Opens a book that stays on its server, with an access token of that server. Its sound is left to the player. */
export const openRemotePublication = async (token: string, book: RemoteBook) =>
  openPublication(book.uuid, await fetchBook(token, book))
/** Downloads ahead what `openRemotePublication` needs. */
export async function prepareRemotePublication(token: string, book: RemoteBook): Promise<void> {
  await fetchBook(token, book)
}
/** Returns what the reader needs to show an opened book. */
export const describePublication = async (uuid: string) => ask(opened(uuid), 'description')

export const getPositions = async (uuid: string) => ask(opened(uuid), 'positions')
export const locateLink = async (uuid: string, link: { href: string }) => ask(opened(uuid), 'link', link)
/** The markup as it stands in the book: clean it before it is shown. */
export const getResource = async (uuid: string, link: { href: string }) => ask(opened(uuid), 'resource', link)
export const findQuotations = async (uuid: string, link: { href: string }, words: string) =>
  ask(opened(uuid), 'quotations', link, words)
/** Call this when a chapter of a book that may be open has another text. */
export async function forgetText(uuid: string, link: { href: string }): Promise<void> {
  if (folders.has(uuid)) await ask(opened(uuid), 'forgetText', link)
  // The sentences after it have other numbers now
  forgetLinkedSentences()
}
export const search = async (uuid: string, text: string) => ask(opened(uuid), 'search', text)

/** Every narrated sentence of the book, in reading order. */
export const getClips = async (uuid: string) => ask(opened(uuid), 'clips')
/**
 * Fails where nothing is narrated, unless something is at the second place. Both in one question: the book can be opened in
 * another format between two.
 */
export const getClip = async (uuid: string, locator: Locator, otherwise?: Locator) =>
  ask(opened(uuid), 'clip', locator, otherwise)
export const getOverlayAudioStarts = async (uuid: string) => ask(opened(uuid), 'clipStarts')
export const getFragment = async (uuid: string, audioHref: string, seconds: number) =>
  ask(opened(uuid), 'fragment', audioHref, seconds)
export const getNextFragment = async (uuid: string, locator: Locator) =>
  ask(opened(uuid), 'nextFragment', locator)
export const getPreviousFragment = async (uuid: string, locator: Locator) =>
  ask(opened(uuid), 'previousFragment', locator)
/** The narration as an audiobook; without a folder, that of the opened book. */
export const buildAudiobookManifest = async (uuid: string, uri: string | null) =>
  ask(uri === null ? opened(uuid) : { uuid, folder: pathOf(uri) }, 'audiobook')
