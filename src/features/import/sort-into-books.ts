import { groupBy } from 'es-toolkit/array'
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
  /** The audio of each folder is one book. */
  folders: { name: string; tracks: T[] }[]
  /** Without a folder, only their tags can tell which of them belong together. */
  loose: T[]
}

/** Tells which of the files that arrive together make up one book. */
export function sortIntoBooks<T extends WithPath>(files: readonly T[]): FilesOfBooks<T> {
  const isTrack = (file: T) =>
    isAudioFile(file.path) && (hasFolder(file) || extensionOf(file.path.replace(/[?#]/g, '')) !== '.m4b')
  const tracks = files.filter(isTrack)
  const loose = tracks.filter((track) => !hasFolder(track))
  const ofFolders = groupBy(tracks.filter(hasFolder), ({ path }) => path.split('/')[0]!)
  return {
    single: [...files.filter((file) => !isTrack(file)), ...(loose.length === 1 ? loose : [])],
    folders: Object.entries(ofFolders).map(([name, inside]) => ({ name, tracks: inTrackOrder(inside) })),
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
