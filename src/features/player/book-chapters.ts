import { useMemo } from 'react'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'
import {
  HEADING_SECONDS,
  resolveBookChapters,
  resolveChaptersFromTracks,
  type ResolvedChapters,
} from '#app/features/playback/chapters.ts'
import { getTracks } from '#app/features/playback/selectors.ts'
import { formatTime } from '#app/features/playback/time-labels.ts'
import { findEpubTocTitle } from '#app/lib/publication/audio-toc.ts'
import type {
  AudiobookManifest,
  AudioContentsEntry,
  AudioTrack,
  PublicationManifest,
} from '#app/lib/publication/manifests.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import {
  parseTimeFragment,
  splitTimeFragment,
  stripTimeFragment,
} from '#app/lib/publication/time-fragments.ts'
import { flattenToc } from '#app/lib/publication/toc.ts'
import { useAppSelector } from '#app/store/hooks.ts'

export type ListChapter = {
  href: string
  title: string
  depth: number
  index: number
  durationLabel?: string
}
export type BookChapters = ResolvedChapters & {
  listChapters: ListChapter[]
  readingOrder: AudioTrack[] | undefined
  hrefToReadingOrderIndex: Map<string, number> | undefined
}
type ChapterBook = Pick<EntryBook, 'audiobook' | 'readaloud'> | null | undefined

/** A chapter lasts until the next one starts, also in another file. The heading of a part lasts no time. */
function getChapterDurationLabel({
  chapterStartSeconds,
  nextStartSeconds,
}: {
  chapterStartSeconds: number
  nextStartSeconds: number
}): string | undefined {
  const seconds = nextStartSeconds - chapterStartSeconds
  return seconds > 0 ? formatTime(seconds) : undefined
}

/**
 * The chapters inside the tracks, or an entry for each track. A readaloud's tracks take the titles of its text's files, in
 * order.
 */
function tocOfTracks(
  tracks: readonly PlayerTrack[],
  text: PublicationManifest | null | undefined,
): AudioContentsEntry[] {
  return tracks.flatMap(({ relativeUri, title, chapters = [] }, index) => {
    if (chapters.length > 1)
      return chapters.map((chapter) => ({
        href: `${relativeUri}#t=${chapter.startTime}`,
        title: chapter.title,
      }))
    const file = text?.readingOrder?.[index]?.href
    return { href: `${relativeUri}#t=0`, title: (file && findEpubTocTitle(text?.toc, file)) || title }
  })
}

export function buildBookChapters(
  manifest: AudiobookManifest | null | undefined,
  text: PublicationManifest | null | undefined,
  tracks: readonly PlayerTrack[],
): BookChapters {
  // A stream's manifest isn't always stored: then the loaded tracks are used as the reading order
  const readingOrder =
    manifest?.readingOrder ??
    (tracks.length
      ? tracks.map(({ relativeUri, mimeType, duration }) => ({ href: relativeUri, type: mimeType, duration }))
      : undefined)
  const hrefToReadingOrderIndex =
    readingOrder && new Map(readingOrder.map(({ href }, index) => [href, index]))
  const stored = resolveChaptersFromTracks(
    (readingOrder ?? []).map(({ duration = 0 }) => ({ title: '', duration })),
  )
  const entries = flattenToc(manifest?.toc?.length ? manifest.toc : tocOfTracks(tracks, text))
  const starts = entries.map(({ link: { href } }) => {
    const offset = stored.cumulativeTrackOffsets[hrefToReadingOrderIndex?.get(stripTimeFragment(href)) ?? -1]
    return offset === undefined ? NaN : offset + parseTimeFragment(href)
  })
  const listChapters = entries.map(({ link: { href, title }, depth }, index): ListChapter => {
    const durationLabel = getChapterDurationLabel({
      chapterStartSeconds: starts[index]!,
      nextStartSeconds: starts[index + 1] ?? stored.totalDurationSeconds,
    })
    return { href, title: title || 'Untitled', depth, index, ...(durationLabel && { durationLabel }) }
  })

  const loaded = resolveBookChapters(tracks, manifest?.toc)
  return {
    listChapters,
    chapters: loaded.chapters,
    cumulativeTrackOffsets: (tracks.length ? loaded : stored).cumulativeTrackOffsets,
    totalDurationSeconds: loaded.totalDurationSeconds || stored.totalDurationSeconds,
    readingOrder,
    hrefToReadingOrderIndex,
  }
}

/** The chapters of a book's audio, from its manifest and the player's tracks. */
export function useBookChapters(book: ChapterBook, format: BookFormat | null | undefined): BookChapters {
  const tracks = useAppSelector(getTracks)
  const isAudiobook = format === 'audiobook'
  const manifest = isAudiobook ? book?.audiobook?.manifest : book?.readaloud?.audioManifest
  const text = isAudiobook ? null : book?.readaloud?.epubManifest
  return useMemo(() => buildBookChapters(manifest, text, tracks), [manifest, text, tracks])
}

/** A chapter counts as current this long before it starts, since seeks land a little early. */
const leadSeconds = 3

/**
 * The last listed chapter that has started at that place, or -1. The file is named and not counted: a show's new episodes
 * are listed before the player has them.
 */
export function findCurrentChapter(
  { listChapters, hrefToReadingOrderIndex }: Pick<BookChapters, 'listChapters' | 'hrefToReadingOrderIndex'>,
  file: string | undefined,
  position: number,
  lead = leadSeconds,
): number {
  const current = hrefToReadingOrderIndex?.get(file ?? '') ?? -1
  return listChapters.findLastIndex(({ href }) => {
    const track = hrefToReadingOrderIndex?.get(stripTimeFragment(href))
    if (track === undefined || track > current) return false
    return track < current || parseTimeFragment(href) <= position + lead
  })
}

/** The chapter before a listed one, without the headings that start together with that. */
export function findChapterBefore(listChapters: readonly ListChapter[], index: number): number {
  const { baseHref, seconds } = splitTimeFragment(listChapters[index]?.href ?? '')
  const startsBefore = ({ href }: ListChapter) =>
    stripTimeFragment(href) !== baseHref || parseTimeFragment(href) <= seconds - HEADING_SECONDS
  return Math.max(0, listChapters.slice(0, index).findLastIndex(startsBefore))
}
