import { decodeUriOrKeep } from '#app/lib/addresses/decode-uri.ts'
import { extractPath } from '#app/lib/publication/hrefs.ts'
import {
  audioLocatorAtFraction,
  getTotalDuration,
  isAudioLocator,
  locatorFraction,
  type ReadingOrder,
} from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { type Dimension, flattenToc, type Toc, type TocManifest } from '#app/lib/publication/toc.ts'
import { twoDigits } from '#app/lib/text/format.ts'

/* A place in words: "Chapter 3 · 12:04" or "Chapter 3, page 45". */

const LONGEST_LABEL = 28
/** A chapter that starts this soon after the place counts as reached. */
const CHAPTER_SLACK_SECONDS = 0.5

function formatClock(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds))
  const [hours, minutes] = [Math.floor(whole / 3600), Math.floor((whole % 3600) / 60)]
  return `${hours ? `${hours}:${twoDigits(minutes)}` : minutes}:${twoDigits(whole % 60)}`
}

const withoutShouting = (title: string) =>
  /\p{Lu}/u.test(title) && !/\p{Ll}/u.test(title)
    ? title.toLowerCase().replace(/(?<=^|[ (-])\p{L}/gu, (letter) => letter.toUpperCase())
    : title

export function shortChapter(title: string | null | undefined): string | null {
  const text = withoutShouting(title?.trim() ?? '')
  if (/^(?:chapter|part|book|interlude|prologue|epilogue)\b/i.test(text))
    return withoutShouting(text.replace(/:.*/s, '').trim())
  return text.length > LONGEST_LABEL ? `${text.slice(0, LONGEST_LABEL - 1).trimEnd()}…` : text || null
}

const fileOf = (href: string) =>
  decodeUriOrKeep(href.replace(/[?#].*/s, ''))
    .split('/')
    .at(-1)
const secondsIn = (fragment: string | undefined) =>
  Number.parseFloat(/t=([\d.]+)/.exec(fragment ?? '')?.[1] ?? '') || 0

/** Returns a lookup of an href's first index in the reading order. In another edition, the file can be in another folder. */
function indexByFile(readingOrder: ReadingOrder) {
  const names = new Set(readingOrder?.map(({ href }) => fileOf(href)))
  // Some servers stream all tracks under one name, in a folder for each
  const keyOf = names.size === readingOrder?.length ? fileOf : extractPath
  const indexes = new Map(readingOrder?.map(({ href }, at) => [keyOf(href), at] as const).toReversed())
  return (href: string) => indexes.get(keyOf(href))
}

/** The last entry that starts at or before the limit; of equal starts, the later in the contents. */
function chapterAt(toc: Toc, startOf: (href: string) => number | undefined, limit: number) {
  const reached = flattenToc(toc).flatMap(({ link: { href, title } }) => {
    const start = href === undefined ? undefined : startOf(href)
    return start !== undefined && start <= limit ? { label: shortChapter(title), start } : []
  })
  return reached.toSorted((a, b) => a.start - b.start).at(-1)
}

export function describeAudioSpot(locator: Locator, toc: Toc, readingOrder: ReadingOrder): string | null {
  const indexOf = indexByFile(readingOrder)
  const bookSeconds = (href: string, fragment = href.split('#')[1]) => {
    const index = indexOf(href)
    return index === undefined
      ? undefined
      : getTotalDuration(readingOrder?.slice(0, index)) + secondsIn(fragment)
  }
  const time = bookSeconds(
    locator.href,
    locator.locations?.fragments?.find((fragment) => fragment.startsWith('t=')),
  )
  if (time === undefined) return null
  const chapter = chapterAt(toc, bookSeconds, time + CHAPTER_SLACK_SECONDS)
  return chapter?.label ? `${chapter.label} · ${formatClock(time - chapter.start)}` : formatClock(time)
}

export function describeTextSpot(locator: Locator, toc: Toc, readingOrder: ReadingOrder): string | null {
  const indexOf = indexByFile(readingOrder)
  const here = indexOf(locator.href) ?? -1
  const inFile = flattenToc(toc).filter(({ link: { href } }) => href && indexOf(href) === here)
  // When chapters share a file, only the locator's own title says which one it is in
  const isShared = inFile.filter(({ link }) => link.href!.includes('#')).length > 1
  const isNamed = inFile.some(({ link }) => link.title === locator.title)
  const chapter = isShared ? isNamed && shortChapter(locator.title) : chapterAt(toc, indexOf, here)?.label
  const page = locator.locations?.position
  return [chapter, page && `page ${page}`].filter(Boolean).join(', ') || null
}

export function describeSpot(
  kind: Dimension,
  locator: Locator | null,
  manifest: TocManifest | null,
): string | null {
  if (!locator) return null
  const { toc, readingOrder } = manifest ?? {}
  if (kind === 'text') return describeTextSpot(locator, toc, readingOrder)
  const description = describeAudioSpot(locator, toc, readingOrder)
  const share = locatorFraction(locator)
  if (description !== null || share === null || !isAudioLocator(locator)) return description
  // A download gives the tracks other names than the stream has: the share of the book finds the place again
  const renamed = audioLocatorAtFraction(share, readingOrder)
  return renamed && describeAudioSpot(renamed, toc, readingOrder)
}

function withoutRepeatedChapter(before: string, after: string): string {
  for (const separator of [', ', ' · ']) {
    const at = before.indexOf(separator)
    const chapter = before.slice(0, at + separator.length)
    if (at > 0 && after.startsWith(chapter) && after.length > chapter.length)
      return after.slice(chapter.length)
  }
  return after
}

export function syncNoticeMessage(notice: {
  from: string
  head?: string
  before: string | null
  after: string | null
}): string {
  const { from, head = `Synced from ${from}`, before, after } = notice
  if (!after) return `${head}.`
  return before
    ? `${head}: ${before} to ${withoutRepeatedChapter(before, after)}`
    : `${head}: now at ${after}`
}
