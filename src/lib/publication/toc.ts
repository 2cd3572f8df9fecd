import { clamp } from 'es-toolkit/math'
import { decodeUriOrKeep } from '#app/lib/addresses/decode-uri.ts'
import { extractPath, isSameChapter } from './hrefs.ts'
import { findTrack, getTotalDuration, type ReadingOrder, type Resource } from './locator-fractions.ts'
import type { Locator } from './locator.ts'
import type { AudiobookManifest } from './manifests.ts'
import { splitTimeFragment } from './time-fragments.ts'

/** An entry of a text or audio table of contents. A mere heading has no `href`. */
export type TocEntry = { href?: string; title?: string; type?: string; children?: readonly TocEntry[] }
export type Toc = readonly TocEntry[] | null | undefined

/** Depth-first, each entry before its children. */
export const flattenToc = <Entry extends { children?: readonly Entry[] }>(
  entries: readonly Entry[] | null | undefined,
  depth = 0,
): { link: Entry; depth: number }[] =>
  (entries ?? []).flatMap((link) => [{ link, depth }, ...flattenToc(link.children, depth + 1)])

/** Where an entry leads: a mere heading, such as an author's name above the stories, leads to its first chapter. */
export const hrefOf = ({ href, children }: TocEntry): string | undefined =>
  href || children?.map(hrefOf).find(Boolean)

type ChapterLink = TocEntry & { href: string }

export const getTextLocatorForChapter = ({ href, type }: ChapterLink): Locator => ({
  href,
  type: type || 'application/xhtml+xml',
  locations: { progression: 0 },
})

/** An entry whose track isn't in the reading order gets no `totalProgression`. */
export function getAudioLocatorForChapter(entry: ChapterLink, readingOrder: ReadingOrder): Locator | null {
  if (!readingOrder?.length) return null
  const { baseHref, seconds } = splitTimeFragment(entry.href)
  const found = findTrack(baseHref, readingOrder)
  const duration = found?.track.duration ?? 0
  const time = Math.min(seconds, duration || seconds)
  const total = getTotalDuration(readingOrder)
  return {
    href: baseHref,
    type: found?.track.type || entry.type || 'audio/mpeg',
    ...('title' in entry && { title: entry.title }),
    locations: {
      fragments: [`t=${time}`],
      progression: duration && time / duration,
      ...(found && { totalProgression: total && clamp((found.start + time) / total, 0, 1) }),
    },
  }
}

export const getFallbackChapterTitle = (href: string): string =>
  decodeUriOrKeep(extractPath(href).split('/').findLast(Boolean) ?? 'Chapter')

/** Looks at the top level and its direct children only. */
export const getHrefChapterTitle = (href: string, entries: Toc): string | null =>
  (entries ?? [])
    .flatMap((entry) => [entry, ...(entry.children ?? [])])
    .find((entry) => entry.href !== undefined && isSameChapter(entry.href, href))?.title ?? null

export type TocManifest = { readingOrder?: readonly Resource[]; toc?: readonly TocEntry[] }
/** The manifests of a book row. */
export type BookManifests = {
  ebook?: { manifest: TocManifest | null } | null
  audiobook?: { manifest: TocManifest | null } | null
  readaloud?: {
    audioManifest: (TocManifest & Pick<AudiobookManifest, 'metadata'>) | null
    epubManifest: TocManifest | null
  } | null
}
export type Dimension = 'text' | 'audio'
export type ResolvedToc = {
  source: 'ebook' | 'audiobook' | 'readaloud' | null
  toc: readonly TocEntry[]
  manifest: TocManifest | null
}
const NO_TOC: ResolvedToc = { source: null, toc: [], manifest: null }

/** `fallbackToc` stands in for an audio manifest without contents; callers build it from the loaded tracks. */
export function resolveBookToc(
  book: BookManifests | null | undefined,
  dimension: Dimension,
  fallbackToc?: Toc,
): ResolvedToc {
  if (!book) return NO_TOC
  if (dimension === 'text') {
    const [narrated, plain] = [book.readaloud?.epubManifest, book.ebook?.manifest]
    if (narrated?.toc?.length) return { source: 'readaloud', toc: narrated.toc, manifest: narrated }
    return plain?.toc?.length ? { source: 'ebook', toc: plain.toc, manifest: plain } : NO_TOC
  }
  const narrated = book.readaloud?.audioManifest
  const manifest = narrated ?? book.audiobook?.manifest ?? null
  if (!manifest && !fallbackToc?.length) return NO_TOC
  return {
    source: manifest && (narrated ? 'readaloud' : 'audiobook'),
    toc: manifest?.toc?.length ? manifest.toc : (fallbackToc ?? NO_TOC.toc),
    manifest,
  }
}

export function resolveBookTocEitherDimension(
  book: BookManifests | null | undefined,
  dimension: Dimension,
): ResolvedToc {
  const resolved = resolveBookToc(book, dimension)
  return resolved.toc.length ? resolved : resolveBookToc(book, dimension === 'text' ? 'audio' : 'text')
}

/** The manifest in which a copy's own places of that dimension are expressed. */
export const ownManifest = (
  book: BookManifests | null | undefined,
  dimension: Dimension,
): TocManifest | null =>
  (dimension === 'audio'
    ? (book?.audiobook?.manifest ?? book?.readaloud?.audioManifest)
    : (book?.ebook?.manifest ?? book?.readaloud?.epubManifest)) ?? null
