import { clamp } from 'es-toolkit/math'
import { isSameChapter } from './hrefs.ts'
import type { Locator } from './locator.ts'
import { chapterTitleAt, type PlayerTrack } from './player-track.ts'
import { splitTimeFragment } from './time-fragments.ts'

/*
 * Converts between locators and fractions of the whole book. Audio is measured in seconds; in text every chapter file
 * counts the same. An unknown fraction is null, never 0.
 */

export type Resource = { href: string; type?: string; title?: string; duration?: number }
export type ReadingOrder = readonly Resource[] | null | undefined

export const getTotalDuration = (readingOrder: ReadingOrder): number =>
  (readingOrder ?? []).reduce((sum, { duration = 0 }) => sum + duration, 0)

const inResource = (
  { href, type, title }: Resource,
  usualType: string,
  locations: Locator['locations'],
): Locator => ({ href, type: type || usualType, ...(title && { title }), locations })

export function audioLocatorAtFraction(fraction: number, readingOrder: ReadingOrder): Locator | null {
  const total = getTotalDuration(readingOrder)
  if (!readingOrder || total <= 0) return null
  const totalProgression = clamp(fraction, 0, 1)
  const target = totalProgression * total
  let start = 0
  const at = readingOrder.findIndex(({ duration = 0 }) => {
    if (target <= start + duration) return true
    start += duration
    return false
  })
  // Rounding can leave a rest behind the last track
  const track = readingOrder[at] ?? readingOrder.at(-1)!
  const { duration = 0 } = track
  const seconds = at < 0 ? duration : clamp(target - start, 0, duration)
  return inResource(track, 'audio/mpeg', {
    progression: duration && seconds / duration,
    totalProgression,
    fragments: [`t=${Math.round(seconds * 1000) / 1000}`],
  })
}

export function textLocatorAtFraction(fraction: number, readingOrder: ReadingOrder): Locator | null {
  if (!readingOrder?.length) return null
  const totalProgression = clamp(fraction, 0, 1)
  const place = totalProgression * readingOrder.length
  const at = Math.min(readingOrder.length - 1, Math.floor(place))
  return inResource(readingOrder[at]!, 'application/xhtml+xml', {
    progression: clamp(place - at, 0, 1),
    totalProgression,
  })
}

export const isAudioLocator = (locator: Locator | null | undefined): boolean =>
  locator
    ? locator.type?.startsWith('audio/') ||
      (locator.locations?.fragments ?? []).some((fragment) => fragment.startsWith('t='))
    : false

type Contents = { readingOrder?: readonly Resource[] } | null
/** The reading orders of a book's formats. */
export type BookFormats = {
  ebook: { manifest: Contents } | null
  audiobook: { manifest: Contents; downloadStatus: string } | null
  readaloud: { audioManifest: Contents; epubManifest: Contents; downloadStatus: string } | null
}
const hasOrder = (contents: Contents | undefined) => Boolean(contents?.readingOrder?.length)

/** The format in which to express a place for a copy that has none yet. Downloaded audio comes first. */
export function projectionFormat({
  ebook,
  audiobook,
  readaloud,
}: BookFormats): 'audiobook' | 'readaloud' | 'ebook' | null {
  const [heard, followed] = [hasOrder(audiobook?.manifest), hasOrder(readaloud?.audioManifest)]
  if (heard && audiobook!.downloadStatus === 'DOWNLOADED') return 'audiobook'
  if (followed && readaloud!.downloadStatus === 'DOWNLOADED') return 'readaloud'
  if (heard) return 'audiobook'
  if (followed) return 'readaloud'
  return hasOrder(ebook?.manifest) || hasOrder(readaloud?.epubManifest) ? 'ebook' : null
}

/** The copy's locator at a fraction. It stays in the text or in the audio, as `current` is, if it can. */
export function copyLocatorAtFraction(
  formats: BookFormats,
  current: Locator | null,
  fraction: number,
): Locator | null {
  const { ebook, audiobook, readaloud } = formats
  const audio = () =>
    audioLocatorAtFraction(fraction, (audiobook?.manifest ?? readaloud?.audioManifest)?.readingOrder)
  const text = () =>
    textLocatorAtFraction(fraction, (ebook?.manifest ?? readaloud?.epubManifest)?.readingOrder)
  const inText = current ? !isAudioLocator(current) : projectionFormat(formats) === 'ebook'
  return inText ? (text() ?? audio()) : (audio() ?? text())
}

/** The seconds within a track that a locator's fragments name. */
export function parseFragmentsTime(fragments: readonly string[] | null | undefined): number | null {
  const timed = fragments?.find((fragment) => /(?:^|[#&?;])t=/.test(fragment))
  const seconds = Number.parseFloat(/t=(\d+(?:\.\d*)?)/.exec(timed ?? '')?.[1] ?? '')
  return Number.isFinite(seconds) ? seconds : null
}

/**
 * The track and second to which the player seeks for a place in the audio, and its share of the book, as the track may
 * have got another name.
 */
export function audioSeekOf({ href, locations }: Locator): {
  relativeUri: string
  position: number
  share?: number
} {
  const { baseHref, seconds } = splitTimeFragment(href)
  const position = parseFragmentsTime(locations?.fragments) ?? seconds
  return { relativeUri: baseHref, position, share: locations?.totalProgression }
}

/** With less progress, the user has only looked inside. */
export const STARTED_MIN_PROGRESSION = 0.01
export const STARTED_MIN_SECONDS = 60
/** These pages are two chapters of a serial, of which many are less than a hundredth. */
export const STARTED_MIN_PAGES = 10
/** Whether the reader has begun the book. */
export function hasLocatorProgress(locator: Locator | null | undefined): boolean {
  const { totalProgression = 0, position = 0, fragments } = locator?.locations ?? {}
  return (
    totalProgression > STARTED_MIN_PROGRESSION ||
    position > STARTED_MIN_PAGES ||
    (parseFragmentsTime(fragments) ?? 0) >= STARTED_MIN_SECONDS
  )
}

/** The first track with the href's path, and the second of the book at which it starts. */
export function findTrack(
  href: string,
  readingOrder: ReadingOrder,
): { track: Resource; start: number } | null {
  let start = 0
  for (const track of readingOrder ?? []) {
    if (isSameChapter(track.href, href)) return { track, start }
    start += track.duration ?? 0
  }
  return null
}

/** The fraction of the whole book. Null for a time in a track that the reading order lacks. */
export function getLocatorTotalProgression(
  locator: Locator | null | undefined,
  readingOrder?: ReadingOrder,
): number | null {
  if (!locator) return null
  const { totalProgression, fragments } = locator.locations ?? {}
  if (totalProgression !== undefined) return clamp(totalProgression ?? 0, 0, 1)
  const time = parseFragmentsTime(fragments)
  const total = getTotalDuration(readingOrder)
  if (time === null || total <= 0) return null
  const found = findTrack(locator.href, readingOrder)
  return found && clamp((found.start + Math.min(time, found.track.duration ?? 0)) / total, 0, 1)
}
/** The same, but null too when a damaged locator's fraction isn't a number. */
export function locatorFraction(
  locator: Locator | null | undefined,
  readingOrder?: ReadingOrder,
): number | null {
  const fraction = getLocatorTotalProgression(locator, readingOrder)
  return Number.isFinite(fraction) ? fraction : null
}

type TimedTrack = Pick<PlayerTrack, 'relativeUri' | 'duration'> &
  Partial<Pick<PlayerTrack, 'mimeType' | 'title' | 'bookTitle' | 'chapters' | 'isEpisode'>>
export function audioLocatorAtTrackTime(
  tracks: readonly TimedTrack[],
  relativeUri: string,
  seconds: number,
): Locator | null {
  const index = tracks.findIndex((track) => track.relativeUri === relativeUri)
  const track = tracks[index]
  if (!track || !Number.isFinite(seconds)) return null
  const sum = (some: readonly TimedTrack[]) =>
    some.reduce((all, { duration }) => all + (duration > 0 ? duration : 0), 0)
  const [duration, total] = [sum([track]), sum(tracks)]
  const time = clamp(seconds, 0, duration || Infinity)
  const title = chapterTitleAt(tracks, index, time)
  return inResource({ href: relativeUri, type: track.mimeType, title }, 'audio/mpeg', {
    fragments: [`t=${time}`],
    ...(duration > 0 && { progression: time / duration }),
    ...(total > 0 && { totalProgression: clamp((sum(tracks.slice(0, index)) + time) / total, 0, 1) }),
  })
}
