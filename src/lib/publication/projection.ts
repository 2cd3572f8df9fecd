import type { BookFormat } from '#app/database/schema.ts'
import {
  audioChapterSpans,
  type ChapterSpan,
  type MappedFraction,
  mapFractionAcrossFormats,
  mapFractionByChapters,
  spanAt,
  textChapterSpans,
  textSpanFraction,
} from './chapter-spans.ts'
import { isFrontOrBackMatter } from './chapter-titles.ts'
import { endOfFirstPart } from './first-part.ts'
import {
  audioLocatorAtFraction,
  findTrack,
  getTotalDuration,
  type ReadingOrder,
  textLocatorAtFraction,
} from './locator-fractions.ts'
import type { Locator } from './locator.ts'
import { type BookManifests, type Dimension, resolveBookToc, type Toc, type TocManifest } from './toc.ts'

export type ProjectedPlace = {
  locator: Locator
  fraction: number
  /** Null when no chapter matched and the whole-book fraction was used. */
  mapped: MappedFraction | null
  /** The target is only a part of the book, which lacks this place. */
  isMissing: boolean
  /** The source is only the first part of the target, which goes on after its end. */
  isFirstPart: boolean
  sourceSpans: ChapterSpan[]
  targetSpans: ChapterSpan[]
}

const spansOf = { audio: audioChapterSpans, text: textChapterSpans }

/** A format's reading order, with its chapters, or else with those of the copy's other text or recording. */
export function targetReadingOrder(
  book: BookManifests,
  format: BookFormat,
): { kind: Dimension; readingOrder: ReadingOrder; toc: Toc } {
  const kind = format === 'ebook' ? 'text' : 'audio'
  const manifest = {
    audiobook: book.audiobook?.manifest,
    readaloud: book.readaloud?.audioManifest,
    ebook: book.ebook?.manifest ?? book.readaloud?.epubManifest,
  }[format]
  return { kind, readingOrder: manifest?.readingOrder, toc: tocOf(book, kind, manifest) }
}
const tocOf = (book: BookManifests, kind: Dimension, manifest: TocManifest | null | undefined): Toc =>
  manifest?.toc?.length ? manifest.toc : resolveBookToc(book, kind).toc

const NOTES =
  /(?:^|[^\p{L}])(?:(?:end|foot)?notes?|notas|anmerkungen|glossar\p{L}*|index|bibliogra\p{L}*|references|примечани\p{L}*|注釈?|注释|주석)(?!\p{L})/iu
/** Whether a place in the text is in its notes, or in a part like them, which are hardly ever narrated. */
export function isInNotes(book: BookManifests, locator: Locator): boolean {
  const { toc, readingOrder } = targetReadingOrder(book, 'ebook')
  const at = textSpanFraction(locator, readingOrder) ?? 0
  const chapter = textChapterSpans(toc, readingOrder).findLast(({ start }) => start <= at)
  return !!chapter && !chapter.content && (NOTES.test(chapter.title) || isFrontOrBackMatter(chapter.title))
}

/** The same for the format that has the place: a copy can have two texts, or a recording and a voice of the device. */
function sourceReadingOrder(book: BookManifests, kind: Dimension, place: Locator | null | undefined) {
  const own = (['audiobook', 'readaloud', 'ebook'] as const)
    .map((format) => targetReadingOrder(book, format))
    .find((format) => format.kind === kind && place && findTrack(place.href, format.readingOrder))
  if (own) return own
  const { toc, manifest } = resolveBookToc(book, kind)
  return { toc, readingOrder: manifest?.readingOrder }
}

export function sourceKindOf(book: BookManifests, locator: Locator | null | undefined): Dimension {
  if (!locator) return 'text'
  const timed = locator.locations?.fragments?.some((fragment) => fragment.startsWith('t='))
  return timed || findTrack(locator.href, book.audiobook?.manifest?.readingOrder) ? 'audio' : 'text'
}

export function locatorAtFraction(book: BookManifests, format: BookFormat, fraction: number): Locator | null {
  const { kind, readingOrder } = targetReadingOrder(book, format)
  return (kind === 'audio' ? audioLocatorAtFraction : textLocatorAtFraction)(fraction, readingOrder)
}

/** Joined into one file, a recording's files gain a twentieth of a second each. */
const SAME_RECORDING_TOLERANCE = 0.0005
function areSameRecording(a: ReadingOrder, b: ReadingOrder): boolean {
  const lengths = [getTotalDuration(a), getTotalDuration(b)]
  const longer = Math.max(...lengths)
  return longer > 0 && longer - Math.min(...lengths) <= longer * SAME_RECORDING_TOLERANCE
}

type PageCounts = readonly [source: number, target: number]
const MOST_LENGTH_RATIO = 2
/** Two ebooks can be divided differently: then a chapter of one is as long as several of the other. */
function areChaptersAsLong([source, target]: PageCounts, sources: ChapterSpan[], targets: ChapterSpan[]) {
  const lengths = [source / sources.length, target / targets.length]
  return Math.max(...lengths) <= Math.min(...lengths) * MOST_LENGTH_RATIO
}

const spansBefore = (end: number | null, spans: ChapterSpan[]) =>
  end === null ? spans : spans.filter(({ start }) => start < end)

type Projection = {
  fraction: number
  source: BookManifests
  sourceLocator?: Locator | null
  target: BookManifests
  format: BookFormat
  /** Known of two texts that were opened. */
  pageCounts?: PageCounts | null
}
/** Projects a place into a format of another copy. Returns null when the target has no reading order. */
export function projectFraction({
  fraction,
  source,
  sourceLocator,
  target,
  format,
  pageCounts,
}: Projection): ProjectedPlace | null {
  const { kind, readingOrder, toc } = targetReadingOrder(target, format)
  const sourceKind = sourceKindOf(source, sourceLocator)
  const from = sourceReadingOrder(source, sourceKind, sourceLocator)
  const sourceSpans = spansOf[sourceKind](from.toc, from.readingOrder)
  const targetSpans = spansOf[kind](toc, readingOrder)
  const onTextScale =
    sourceKind === 'text' && sourceLocator ? textSpanFraction(sourceLocator, from.readingOrder) : null
  const at = onTextScale ?? fraction
  // The numbers of tracks may have no meaning, but those of two ebooks' chapters match if these are about as long
  const haveSameNumbers =
    sourceKind === 'text' &&
    kind === 'text' &&
    (!pageCounts || areChaptersAsLong(pageCounts, sourceSpans, targetSpans))
  const areAudio = sourceKind === 'audio' && kind === 'audio'
  // Its files and embedded chapters can divide a recording differently, and have numbers of their own
  const isSameRecording = areAudio && areSameRecording(from.readingOrder, readingOrder)
  const endIn = (whole: ChapterSpan[], part: ChapterSpan[]) =>
    isSameRecording ? null : endOfFirstPart(part, whole, haveSameNumbers)
  const [targetEnd, sourceEnd] = [endIn(sourceSpans, targetSpans), endIn(targetSpans, sourceSpans)]
  // Only what both have is compared
  const [sources, targets] = [spansBefore(targetEnd, sourceSpans), spansBefore(sourceEnd, targetSpans)]
  const samePlace = haveSameNumbers
    ? mapFractionByChapters(at, sources, targets)
    : isSameRecording
      ? at
      : null
  const found: MappedFraction | null =
    samePlace === null
      ? mapFractionAcrossFormats(at, sources, targets)
      : { fraction: samePlace, confidence: 'exact', via: 'key' }
  const isMissing = targetEnd !== null && at >= targetEnd && spanAt(at, sourceSpans)!.content
  // The end of a part would be taken for that of the book
  const mapped = isMissing ? null : found
  const targetFraction = mapped?.fraction ?? fraction
  const locator = locatorAtFraction(target, format, targetFraction)
  const isFirstPart = sourceEnd !== null
  return (
    locator && { locator, fraction: targetFraction, mapped, isMissing, isFirstPart, sourceSpans, targetSpans }
  )
}
