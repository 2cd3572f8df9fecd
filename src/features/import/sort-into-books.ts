import { countBy, groupBy, partition } from 'es-toolkit/array'
import { sumBy } from 'es-toolkit/math'
import { extensionOf, isAudioFile } from '#app/lib/files/file-extensions.ts'
import { comparableText } from '#app/lib/text/comparable-text.ts'
import {
  bookInName,
  commonName,
  inOrderOfNames,
  namesVolume,
  numberedTitleIn,
  titleAt,
  WHOLE_BOOK_SECONDS,
  withDigits,
  withoutPart,
} from './track-names.ts'

type WithPath = { path: string }

/**
 * Returns whether a file is hidden, such as the "._" files that macOS creates for every track, or lies in a ".sdr"
 * folder, in which e-readers keep the places and notes of a book.
 */
export const isHidden = (path: string): boolean =>
  path.split('/').some((name) => /^\.|^__MACOSX$|.\.sdr$/.test(name))

/** The path of a folder ends with a slash. */
export const nameOf = ({ path }: WithPath): string => path.split('/').findLast(Boolean) ?? ''
const isEpub = (path: string) => /\.k?epub$/i.test(path)
const hasFolder = ({ path }: WithPath) => path.includes('/')

/** Pictures, notes, playlists and lists of contents, which lie beside books. */
const COMPANION =
  /(?:^|\.)(?:jpe?g|png|gif|webp|bmp|tiff?|heic|svg|txt|md|nfo|log|rtf|opf|xml|json|ya?ml|csv|html?|css|js|url|webloc|lnk|desktop|ini|db|db-\w+|cue|m3u8?|pls|lrc|srt|vtt|sfv|md5|sha\d*|ffp|par2|torrent|part|tmp|icon\r?)$/i

/** An EPUB that is a folder, as Apple Books stores it. */
const unpackedEpub = /^.*?\.k?epub\//i

/** Divides what was dropped: a folder also contains files that are no books, and books that can't be imported. */
export function sortOut<T extends WithPath>(files: readonly T[]): { wanted: T[]; unreadable: WithPath[] } {
  const visible = files.filter((file) => !hasFolder(file) || !isHidden(file.path))
  const [inUnpacked, others] = partition(visible, ({ path }) => unpackedEpub.test(path))
  const unpacked = new Set(inUnpacked.map(({ path }) => unpackedEpub.exec(path)![0]))
  const books = others.filter((file) => !hasFolder(file) || !COMPANION.test(nameOf(file)))
  // The content of a single file may differ from its name
  const [wanted, unreadable] = partition(
    books,
    (file) => !hasFolder(file) || isEpub(file.path) || isAudioFile(file.path),
  )
  return { wanted, unreadable: [...unreadable, ...Array.from(unpacked, (path) => ({ path }))] }
}

const folderOf = ({ path }: WithPath) => path.slice(0, Math.max(path.lastIndexOf('/'), 0))
const foldersAbove = (path: string) => Array.from(path.matchAll(/\//g), ({ index }) => path.slice(0, index))
const isM4b = ({ path }: WithPath) => extensionOf(path.replace(/[?#]/g, '')) === '.m4b'
const withoutNumbers = (name: string) => name.replace(/(?<!\d)\d{1,2}(?!\d)/g, '').toLowerCase()

/** Returns "Long Tale" for tracks in "Long Tale/CD 1" and "Long Tale (Disc 1)". */
const bookFolderOf = (track: WithPath) => withoutPart(folderOf(track)) || folderOf(track)
/** Finds "Harry Potter 1". Discs are called by one word, whatever the language. */
const isTitle = (name: string) => (/\s.*\s/.test(name) && withoutPart(name) !== '') || namesVolume(name)
/** Returns which folders hold nothing but discs: folders that differ only in their number. */
function foldersOfDiscs(folders: ReadonlySet<string>): Set<string> {
  const inside = Map.groupBy(
    [...folders].flatMap((folder) =>
      ['', ...foldersAbove(folder)].map((above) => ({
        above,
        path: folder.slice(above ? above.length + 1 : 0),
      })),
    ),
    ({ above }) => above,
  )
  const areDiscs = (found: readonly WithPath[]) =>
    found.length > 1 &&
    !found.some(({ path }) => path.includes('/') || isTitle(path)) &&
    new Set(found.map(({ path }) => withoutNumbers(withDigits(path)))).size === 1
  return new Set([...inside.keys()].filter((above) => !folders.has(above) && areDiscs(inside.get(above)!)))
}

/** Tracks that may be one book or several. */
export type TrackGroup<T> = {
  /** Contains all of them. Empty if they came without one. */
  folder: string
  /** Whether the folder contains no other tracks, also in its own folders, and at most one ebook. */
  isWholeFolder: boolean
  tracks: T[]
}

/**
 * Divides files that arrive together by their names alone, so that most can be imported as soon as they have arrived.
 * `single` files are a book each: an M4B is, unless others beside it differ only in their number.
 */
export function groupFiles<T extends WithPath>(
  files: readonly T[],
): { single: T[]; groups: TrackGroup<T>[] } {
  const [tracks, others] = partition(files, ({ path }) => isAudioFile(path))
  const discs = foldersOfDiscs(new Set(tracks.map(bookFolderOf)))
  const folders = groupBy(tracks, (track) => {
    const folder = bookFolderOf(track)
    const above = folderOf({ path: folder })
    return discs.has(above) ? above : folder
  })
  const ebooksIn = countBy(
    others.flatMap(({ path }) => foldersAbove(path)),
    (folder) => folder,
  )
  const shelves = new Set([
    ...Object.keys(folders).flatMap(foldersAbove),
    ...Object.keys(ebooksIn).filter((folder) => ebooksIn[folder]! > 1),
  ])
  const groups = Object.entries(folders).flatMap(([folder, inFolder]) => {
    const alike = groupBy(inFolder, (track) => (isM4b(track) ? withoutNumbers(track.path) : ''))
    const isWholeFolder =
      (folder !== '' || discs.has('')) && !shelves.has(folder) && Object.keys(alike).length === 1
    return Object.values(alike).map((group) => ({
      folder,
      isWholeFolder,
      tracks: inOrderOfNames(group, ({ path }) => path),
    }))
  })
  const [single, several] = partition(
    groups,
    ({ tracks: [first, ...more] }) => !more.length && (isM4b(first!) || !hasFolder(first!)),
  )
  return { single: [...others, ...single.flatMap((group) => group.tracks)], groups: several }
}

/** What a track's tags say. */
export type TrackTags = { album: string | null; seconds: number; hasChapters: boolean }
export type Book<T> = {
  name: string
  /** Whether it is a file with a name of its own. */
  isSingle: boolean
  tracks: T[]
}

/** Returns the path from the folder of the book: "Tale/CD 1/01.mp3", and "/Tale CD 1/01.mp3" beside "Tale CD 2". */
const pathFrom = (folder: string, { path }: WithPath) =>
  (path.startsWith(`${folder}/`) ? '' : '/') + path.slice(folder.lastIndexOf('/') + 1)

const LONGEST_ALBUM = 500
/** A word that only some tracks of a book may have in their album. */
const UNABRIDGED = /[\s:,-]*(?:[([]|\b)(?:unabridged|ungekürzte?(?: lesung| hörbuch)?)(?:[)\]]|$)/iu

/**
 * Divides the tracks of a group into books, whether they came in a folder or not. A track belongs to its album. Without
 * one, a folder of short tracks that each have a name of their own is one book, and they are its chapters. Otherwise the
 * name of the track decides: other tracks with that name may have an album.
 */
export function divideIntoBooks<T extends WithPath>(
  { folder, isWholeFolder, tracks }: TrackGroup<T>,
  tagsOf: (track: T) => TrackTags,
): Book<T>[] {
  // Without albums, folders that last as long as books aren't discs
  const folders = Map.groupBy(tracks, bookFolderOf)
  const isLong = (inFolder: readonly T[]) =>
    sumBy(inFolder, (track) => tagsOf(track).seconds) > WHOLE_BOOK_SECONDS
  if (folders.size > 1 && !tracks.some((track) => tagsOf(track).album) && [...folders.values()].some(isLong))
    return [...folders].flatMap(([own, inFolder]) =>
      divideIntoBooks({ folder: own, isWholeFolder, tracks: inFolder }, tagsOf),
    )
  const described = tracks.map((track) => {
    const tags = tagsOf(track)
    const title = withoutPart((tags.album ?? '').slice(0, LONGEST_ALBUM).replace(UNABRIDGED, ''))
    return {
      track,
      title,
      album: comparableText(title),
      named: bookInName(nameOf(track), tags),
      numbered: numberedTitleIn(nameOf(track)),
      isShort: tags.seconds <= WHOLE_BOOK_SECONDS && !tags.hasChapters,
    }
  })
  // Chapters that begin again belong to another book. In "Emma 1 - Chapter 1" and "Emma 2 - Chapter 2", the first number
  // is that of a disc or a track
  for (const alike of Map.groupBy(described, ({ named }) => named).values()) {
    const chapters = alike.flatMap(({ numbered }) => numbered?.chapter ?? [])
    if (new Set(chapters).size < chapters.length)
      for (const track of alike) track.named = track.numbered?.title ?? track.named
  }
  const names = described.flatMap(({ track, named }) => (named ? `${folderOf(track)}/${named}` : []))
  const areChapters =
    isWholeFolder &&
    new Set(names).size === names.length &&
    described.every(({ album, isShort }) => !album && isShort)
  /** The first rule that applies decides. */
  const bookOf = ({ album, named }: (typeof described)[number]): string => {
    if (album || areChapters) return album
    const albumsOfName = new Set(
      described.flatMap((other) =>
        other.album && [other.album, other.named].includes(named) ? other.album : [],
      ),
    )
    return albumsOfName.size === 1 ? [...albumsOfName][0]! : `without album: ${named}`
  }
  const books = [...Map.groupBy(described, bookOf).values()]
  const nameAmong = (book: typeof described) => {
    const common = (books.length > 1 || !isWholeFolder) && commonName(book.map(({ track }) => nameOf(track)))
    return titleAt(common ? `${folder}/${common}` : folder) || folderOf(book[0]!.track)
  }
  return books.map((book) => ({
    name: book.find(({ album }) => album)?.title || nameAmong(book),
    // A file whose name says nothing is called after its folder
    isSingle: book.length === 1 && (!folder || book[0]!.named !== ''),
    tracks: book.map(({ track }) => ({ ...track, path: pathFrom(folder, track) })),
  }))
}
