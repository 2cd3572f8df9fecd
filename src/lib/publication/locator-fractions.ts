import type { Locator } from './locator.ts'

/*
 * One place, told in the words of another copy: a fraction of the whole book is all that copies share. In narration it
 * counts seconds, in text every chapter file counts the same.
 */

type Resource = { href: string; type?: string; title?: string; duration?: number }
type ReadingOrder = readonly Resource[] | null | undefined

const between = (least: number, value: number, most: number) => Math.min(most, Math.max(least, value))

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
  const totalProgression = between(0, fraction, 1)
  const target = totalProgression * total
  let start = 0
  const at = readingOrder.findIndex(({ duration = 0 }) => {
    if (target <= start + duration) return true
    start += duration
    return false
  })
  // what rounding leaves over lies at the very end
  const track = readingOrder[at] ?? readingOrder.at(-1)!
  const { duration = 0 } = track
  const seconds = at < 0 ? duration : between(0, target - start, duration)
  return inResource(track, 'audio/mpeg', {
    progression: duration && seconds / duration,
    totalProgression,
    fragments: [`t=${Math.round(seconds * 1000) / 1000}`],
  })
}

export function textLocatorAtFraction(fraction: number, readingOrder: ReadingOrder): Locator | null {
  if (!readingOrder?.length) return null
  const totalProgression = between(0, fraction, 1)
  const place = totalProgression * readingOrder.length
  const at = Math.min(readingOrder.length - 1, Math.floor(place))
  return inResource(readingOrder[at]!, 'application/xhtml+xml', {
    progression: between(0, place - at, 1),
    totalProgression,
  })
}

export const isAudioLocator = (locator: Locator | null | undefined): boolean =>
  locator
    ? locator.type.startsWith('audio/') ||
      (locator.locations?.fragments ?? []).some((fragment) => fragment.startsWith('t='))
    : false

type Contents = { readingOrder?: readonly Resource[] } | null
/** What a book's formats say of their reading orders. */
export type BookFormats = {
  ebook: { manifest: Contents } | null
  audiobook: { manifest: Contents; downloadStatus: string } | null
  readaloud: { audioManifest: Contents; epubManifest: Contents; downloadStatus: string } | null
}
const hasOrder = (contents: Contents | undefined) => Boolean(contents?.readingOrder?.length)

/** The format in which a place is told for a copy that has none yet: narration that is here comes first. */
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

/** A copy keeps to the kind of place that it has, unless only the other kind can be told. */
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

/** Seconds into a track, as a place names them among its fragments. */
export function parseFragmentsTime(fragments: readonly string[] | null | undefined): number | null {
  const timed = fragments?.find((fragment) => /(?:^|[#&?;])t=/.test(fragment))
  const seconds = Number.parseFloat(/t=(\d+(?:\.\d*)?)/.exec(timed ?? '')?.[1] ?? '')
  return Number.isFinite(seconds) ? seconds : null
}

/** Less is a look inside. */
const STARTED_MIN_PROGRESSION = 0.01
const STARTED_MIN_SECONDS = 60
/** Whether somebody who came this far has begun the book. */
export function hasLocatorProgress(locator: Locator | null | undefined): boolean {
  const { totalProgression = 0, fragments } = locator?.locations ?? {}
  return (
    totalProgression > STARTED_MIN_PROGRESSION || (parseFragmentsTime(fragments) ?? 0) >= STARTED_MIN_SECONDS
  )
}
