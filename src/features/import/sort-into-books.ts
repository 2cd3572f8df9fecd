import { groupBy, partition } from 'es-toolkit/array'
import { extensionOf, isAudioFile } from '#app/lib/file-extensions.ts'

type WithPath = { path: string }
/** "2" comes before "10". */
export const { compare: compareNames } = new Intl.Collator('en', { numeric: true })
export const inTrackOrder = <T extends WithPath>(tracks: readonly T[]): T[] =>
  tracks.toSorted((a, b) => compareNames(a.path, b.path))

/** Hidden files include the "._" companions that macOS leaves beside every track. */
export const isHidden = (path: string): boolean =>
  path.split('/').some((name) => name.startsWith('.') || name === '__MACOSX')

const isEpub = (path: string) => /\.epub$/i.test(path)
const hasFolder = ({ path }: WithPath) => path.includes('/')

/** Of a dropped folder only books are taken; its pictures and notes are passed over. */
export const isWanted = (file: WithPath): boolean =>
  !hasFolder(file) || (!isHidden(file.path) && (isEpub(file.path) || isAudioFile(file.path)))

export type FilesOfBooks<T> = {
  /** Each is a book of its own. */
  single: T[]
  /** The tracks of one book, with their paths from its folder on. */
  folders: { name: string; tracks: T[] }[]
  /** Without a folder, only their tags can tell which of them belong together. */
  loose: T[]
}

/** "Long Tale/CD 1" and "Long Tale (Disc 1)" are parts of "Long Tale". */
const partOfBook =
  /[\s._([/-]*(?:(?<![a-z])(?:cd|dis[ck]|part|teil|tape|side|chapter|kapitel)[\s._-]*|(?<=\/))\d{1,2}[)\]]?$/i
function bookFolderOf({ path }: WithPath): string {
  const folder = path.slice(0, path.lastIndexOf('/'))
  return folder.replace(partOfBook, '') || folder
}
const isM4b = ({ path }: WithPath) => extensionOf(path.replace(/[?#]/g, '')) === '.m4b'

/** An M4B is a whole book, unless others beside it differ only in their number. */
function sortFolder<T extends WithPath>(
  folder: string,
  tracks: readonly T[],
): Omit<FilesOfBooks<T>, 'loose'> {
  const books = Object.values(
    groupBy(tracks, (track) => (isM4b(track) ? track.path.replace(/(?<!\d)\d{1,2}(?!\d)/g, '') : '')),
  )
  const [several, single] = partition(books, (book) => book.length > 1 || !isM4b(book[0]!))
  const name = folder.split('/').at(-1)!
  return {
    single: single.flat(),
    folders: several.map((book) => ({
      name: (books.length > 1 && isM4b(book[0]!) && commonName(book.map(nameOf))) || name,
      tracks: inTrackOrder(book).map((track) => ({
        ...track,
        path: track.path.slice(folder.lastIndexOf('/') + 1),
      })),
    })),
  }
}
const nameOf = ({ path }: WithPath) => path.split('/').at(-1)!

/** Tells which of the files that arrive together make up one book. */
export function sortIntoBooks<T extends WithPath>(files: readonly T[]): FilesOfBooks<T> {
  const isTrack = (file: T) => isAudioFile(file.path) && (hasFolder(file) || !isM4b(file))
  const [tracks, others] = partition(files, isTrack)
  const [inFolders, loose] = partition(tracks, hasFolder)
  const sorted = Object.entries(groupBy(inFolders, bookFolderOf)).map((entry) => sortFolder(...entry))
  return {
    single: [...others, ...sorted.flatMap(({ single }) => single), ...(loose.length === 1 ? loose : [])],
    folders: sorted.flatMap(({ folders }) => folders),
    loose: loose.length > 1 ? inTrackOrder(loose) : [],
  }
}

/** Tracks of one album are one book. Without an album, numbered ones belong together; any other is a book of its own. */
export function sortIntoAlbums<T extends { name: string; album: string }>(tracks: readonly T[]): T[][] {
  const isNumbered = ({ name }: T) => /\d/.test(name.replace(/\.[^.]+$/, ''))
  return Object.values(
    groupBy(tracks, (track) => track.album || (isNumbered(track) ? '' : `without album: ${track.name}`)),
  )
}

/** What names have in common at their start, without a number that follows: "Long Tale" of "Long Tale 01.mp3". */
export function commonName(paths: readonly string[]): string {
  const [first = '', ...others] = paths
  let length = 0
  while (length < first.length && others.every((other) => other[length] === first[length])) length++
  return first.slice(0, length).replace(/[\s\d._()[\]-]+$/, '')
}
