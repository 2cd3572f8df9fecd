import { sumBy } from 'es-toolkit/math'
import { getAudioMimeType } from '#app/lib/files/file-extensions.ts'
import { createAudiobookManifest } from '#app/lib/publication/audiobook-profile.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'
import { withoutExtension } from './file-kinds.ts'

type TrackTags = {
  duration?: number
  title?: string | null
  chapters?: readonly { start: number; title: string }[]
}

/** Builds the manifest. A track without chapters of its own is one. */
export function buildManifest(
  names: readonly string[],
  tags: readonly TrackTags[],
  book: { title: string; author?: string; narrator?: string },
): AudiobookManifest {
  const readingOrder = names.map((href, index) => ({
    href,
    type: getAudioMimeType(href),
    duration: tags[index]?.duration ?? 0,
    // The stored file name has no spaces
    title: tags[index]?.title || (names.length === 1 ? book.title : withoutExtension(href)),
  }))
  const chapters = readingOrder.flatMap(({ href, title }, index) => {
    const own = tags[index]?.chapters ?? []
    return own.length > (names.length > 1 ? 1 : 0)
      ? own.map((chapter) => ({ href: `${href}#t=${chapter.start}`, title: chapter.title }))
      : [{ href: `${href}#t=0`, title }]
  })
  return createAudiobookManifest(
    { ...book, duration: sumBy(readingOrder, ({ duration }) => duration) },
    readingOrder,
    chapters.map(({ href, title }, index) => ({ href, title: title || `Chapter ${index + 1}` })),
  )
}

/** Returns names such as "001.mp3" and "002.mp3", which preserve the order. */
export function numberedTrackName(url: string, index: number, count: number): string {
  const number = String(index + 1).padStart(Math.max(3, String(count).length), '0')
  return `${number}.${/\.([a-z\d]{2,4})$/i.exec(url)?.[1]?.toLowerCase() ?? 'mp3'}`
}

/** In bytes. Most disks allow 255, encrypted ones 143. */
const longestName = 130
function shortened(name: string): string {
  const extension = /\.[^.]{1,5}$/.exec(name)?.[0] ?? ''
  let kept = name.slice(0, name.length - extension.length).slice(0, longestName)
  while (new TextEncoder().encode(kept + extension).length > longestName) kept = kept.slice(0, -1)
  return kept.toWellFormed() + extension
}

/**
 * Returns distinct names without folders for the paths of tracks, which sort like these. They become hrefs, in which "#",
 * "?" and "%" have a special meaning.
 */
export function folderTrackNames(paths: readonly string[]): string[] {
  const names = paths.map((path) => shortened(path.replaceAll('/', ' - ').replace(/[#?%\\:]/g, '')))
  const areDistinct = new Set(names.map((name) => name.toLowerCase())).size === names.length
  return areDistinct
    ? names
    : names.map((name, index) => `${String(index + 1).padStart(String(names.length).length, '0')} ${name}`)
}
