import { clamp } from 'es-toolkit/math'
import { withoutFragment } from '#app/lib/publication/hrefs.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { parseTimeFragment, stripTimeFragment } from '#app/lib/publication/time-fragments.ts'

/** Progressions are fractions of the whole book; seconds count from its start. Ebook chapters have no seconds. */
export type PlayerChapter = {
  index: number
  title: string
  startProgression: number
  endProgression: number
  startSeconds?: number
  endSeconds?: number
}
export type ResolvedChapters = {
  chapters: PlayerChapter[]
  totalDurationSeconds: number
  /** The second of the book at which each track starts. */
  cumulativeTrackOffsets: number[]
}
export type ChapterState = {
  currentChapterIndex: number
  chapterTitle: string | null
  fractionInChapter: number
  chapter: PlayerChapter | null
}
type TocEntry = { href?: string; title?: string; children?: readonly TocEntry[] }
/** A chapter as a run of the reader's position list, both ends included. */
export type PositionChapterRange = { title: string; startIndex: number; endIndex: number }

type Toc = readonly TocEntry[] | null | undefined
type Span = { title: string; startSeconds: number; endSeconds: number }

const fraction = (value: number) => clamp(value, 0, 1)

/** The index of the last item of the leading run that passes the test; -1 when the first fails. */
function lastPassed<T>(items: readonly T[], passes: (item: T) => boolean): number {
  const failed = items.findIndex((item) => !passes(item))
  return (failed < 0 ? items.length : failed) - 1
}

const flattenTocEntries = (toc: Toc): TocEntry[] =>
  (toc ?? []).flatMap((entry) => [entry, ...flattenTocEntries(entry.children)])

function buildAudioChapters(spans: readonly Span[], total: number): PlayerChapter[] {
  if (total <= 0) return []
  return spans.map(({ title, startSeconds, endSeconds }, index) => ({
    index,
    title,
    startProgression: fraction(startSeconds / total),
    endProgression: fraction(endSeconds / total),
    startSeconds,
    endSeconds,
  }))
}

/** The tracks' embedded chapters when they say more than the tracks do, else one chapter for each track. */
export function resolveChaptersFromTracks(
  tracks: readonly Pick<PlayerTrack, 'title' | 'duration' | 'chapters'>[],
): ResolvedChapters {
  const offsets: number[] = []
  const perTrack: Span[] = []
  const embedded: Span[] = []
  let total = 0
  for (const track of tracks) {
    const offset = total
    total += track.duration || 0
    offsets.push(offset)
    perTrack.push({ title: track.title, startSeconds: offset, endSeconds: total })
    for (const { title, startTime, endTime } of track.chapters ?? [])
      embedded.push({ title, startSeconds: offset + startTime, endSeconds: offset + endTime })
  }
  return {
    chapters: buildAudioChapters(embedded.length > tracks.length ? embedded : perTrack, total),
    totalDurationSeconds: total,
    cumulativeTrackOffsets: offsets,
  }
}

/** Entries that start this close together are one chapter: a part's heading takes a moment to say, or none. */
export const HEADING_SECONDS = 3

/**
 * `offsetOf` returns the second of the book at which a file starts, and nothing for other files. A table whose entries all
 * start at 0 gives no chapters.
 */
export function buildChaptersFromToc(
  toc: Toc,
  total: number,
  offsetOf: (file: string) => number | undefined = () => 0,
): PlayerChapter[] {
  const starts = flattenTocEntries(toc).flatMap(({ href = '', title }) => {
    const offset = href ? offsetOf(stripTimeFragment(href)) : undefined
    return offset === undefined ? [] : [{ title, start: offset + parseTimeFragment(href) }]
  })
  if (!starts.some(({ start }) => start > 0)) return []
  const spans: Span[] = []
  for (const [index, { title, start }] of starts.entries()) {
    const heading = spans.at(-1)
    const span = { title: title || `Chapter ${index + 1}`, startSeconds: start, endSeconds: total }
    if (heading && start >= heading.startSeconds && start < heading.startSeconds + HEADING_SECONDS)
      heading.title = title || heading.title
    else {
      if (heading) heading.endSeconds = start
      spans.push(span)
    }
  }
  return buildAudioChapters(spans, total)
}

type ChapterTrack = Pick<PlayerTrack, 'title' | 'duration' | 'chapters' | 'relativeUri' | 'isEpisode'>

/** Each episode begins with an entry of its own, so that none runs on into the next. */
const tocOfEpisodes = (tracks: readonly ChapterTrack[]): TocEntry[] =>
  tracks.flatMap(({ relativeUri, title: episode, chapters = [] }) =>
    [{ title: episode, startTime: 0 }, ...chapters].map(({ title, startTime }) => ({
      href: `${relativeUri}#t=${startTime}`,
      title,
    })),
  )

/**
 * The chapters of the table of contents, which can span several tracks, else those of the tracks. A show's table isn't used:
 * the server can delete episodes that the player still has.
 */
export function resolveBookChapters(tracks: readonly ChapterTrack[], toc: Toc): ResolvedChapters {
  const resolved = resolveChaptersFromTracks(tracks)
  const { totalDurationSeconds: total, cumulativeTrackOffsets: offsets } = resolved
  const offsetByFile = new Map(tracks.map(({ relativeUri }, index) => [relativeUri, offsets[index]]))
  const contents = tracks[0]?.isEpisode ? tocOfEpisodes(tracks) : toc
  const chapters =
    tracks.length === 1
      ? buildChaptersFromToc(contents, total)
      : buildChaptersFromToc(contents, total, (file) => offsetByFile.get(file))
  return chapters.length ? { ...resolved, chapters } : resolved
}

export function getChapterState(
  chapters: readonly PlayerChapter[],
  progression: number | null | undefined,
): ChapterState {
  const at = fraction(progression ?? 0)
  const index = Math.max(
    0,
    lastPassed(chapters, ({ startProgression }) => at >= startProgression),
  )
  const chapter = chapters[index]
  if (!chapter) return { currentChapterIndex: -1, chapterTitle: null, fractionInChapter: 0, chapter: null }
  const span = chapter.endProgression - chapter.startProgression
  return {
    currentChapterIndex: index,
    chapterTitle: chapter.title,
    fractionInChapter: span > 0 ? fraction((at - chapter.startProgression) / span) : 0,
    chapter,
  }
}

export function audioChapterTiming({ chapter, fractionInChapter }: ChapterState) {
  if (chapter?.startSeconds === undefined || chapter.endSeconds === undefined)
    return { elapsedSeconds: 0, durationSeconds: 0 }
  const durationSeconds = Math.max(0, chapter.endSeconds - chapter.startSeconds)
  return { elapsedSeconds: fraction(fractionInChapter) * durationSeconds, durationSeconds }
}

/** Seconds of the book from here to the end of the `count`-th chapter, the current one being the first. */
export function remainingSecondsInChapters(
  chapters: readonly PlayerChapter[],
  progression: number,
  total: number,
  count: number,
): number {
  const current = getChapterState(chapters, progression).currentChapterIndex
  if (current < 0 || total <= 0 || count <= 0) return 0
  return chapters.slice(current, current + count).reduce((sum, chapter, ahead) => {
    const start = ahead
      ? (chapter.startSeconds ?? chapter.startProgression * total)
      : fraction(progression) * total
    return sum + Math.max(0, (chapter.endSeconds ?? chapter.endProgression * total) - start)
  }, 0)
}

export function resolveTrackSeek(offsets: readonly number[], bookSecond: number) {
  const second = Math.max(0, bookSecond)
  const trackIndex = Math.max(
    0,
    lastPassed(offsets, (offset) => offset <= second),
  )
  return { trackIndex, positionInTrack: Math.max(0, second - (offsets[trackIndex] ?? 0)) }
}

/** `pages`: by its link, where a chapter begins that shares its file with others. */
export function mapTocToPositionIndices(
  toc: Toc,
  positionHrefs: readonly (string | undefined)[],
  pages?: ReadonlyMap<string, number>,
): PositionChapterRange[] {
  const firstIndex = new Map<string, number>()
  positionHrefs.forEach((href, index) => {
    const file = withoutFragment(href)
    if (file && !firstIndex.has(file)) firstIndex.set(file, index)
  })
  const titles = new Map<number, string>()
  for (const { href, title } of flattenTocEntries(toc)) {
    const index = pages?.get(href ?? '') ?? firstIndex.get(withoutFragment(href) ?? '')
    if (index !== undefined && !titles.has(index)) titles.set(index, title ?? '')
  }
  const starts = [...titles].toSorted(([a], [b]) => a - b)
  return starts.map(([startIndex, title], at) => ({
    title,
    startIndex,
    endIndex: (starts[at + 1]?.[0] ?? positionHrefs.length) - 1,
  }))
}

/** `index` counts from 0, while the reader's positions count from 1. */
export function chapterTitleAtPositionIndex(
  ranges: readonly PositionChapterRange[],
  index: number | null | undefined,
): string | null {
  if (typeof index !== 'number' || index < 0) return null
  return ranges[lastPassed(ranges, ({ startIndex }) => startIndex <= index)]?.title.trim() || null
}
