import { withoutFragment } from '#app/lib/publication/hrefs.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { flattenToc, type Toc } from '#app/lib/publication/toc.ts'

/** By chapter file, sorted by progression. */
export type PositionIndex = Map<string, { progression: number; position: number }[]>

/** How many characters around a match must be equal to identify it. */
const CONVINCING_CONTEXT = 40

/**
 * Returns the title of each chapter file: from the first entry of the table of contents that points into it, else from
 * its link in the reading order.
 */
export function buildChapterTitles(manifest: { toc?: Toc; readingOrder?: Toc }): Map<string, string> {
  const titles = new Map<string, string>()
  for (const { link } of [...flattenToc(manifest.toc), ...flattenToc(manifest.readingOrder)])
    if (link.href && link.title && !titles.has(withoutFragment(link.href)))
      titles.set(withoutFragment(link.href), link.title)
  return titles
}

export function buildPositionIndex(positions: readonly Locator[]): PositionIndex {
  const index: PositionIndex = new Map()
  for (const { href, locations } of positions) {
    if (typeof locations?.position !== 'number') continue
    const pages = index.get(withoutFragment(href)) ?? []
    pages.push({ progression: locations.progression ?? 0, position: locations.position })
    index.set(withoutFragment(href), pages)
  }
  for (const pages of index.values()) pages.sort((a, b) => a.progression - b.progression)
  return index
}

export function pageFor(index: PositionIndex, href: string, progression: number): number | null {
  const pages = index.get(withoutFragment(href)) ?? []
  return (pages.findLast((page) => page.progression <= progression) ?? pages[0])?.position ?? null
}

/** Returns the characters before and after a match, each starting next to it. */
const contextOf = ({ text }: Locator) => ({
  before: (text?.before ?? '').replace(/\s+/g, ' ').split('').toReversed(),
  after: (text?.after ?? '').replace(/\s+/g, ' ').split(''),
})
function sharedLength(a: readonly string[], b: readonly string[]): number {
  const differs = a.findIndex((character, index) => character !== b[index])
  return differs < 0 ? a.length : differs
}

function sharedContext(a: Locator, b: Locator): number {
  const [first, second] = [contextOf(a), contextOf(b)]
  return sharedLength(first.before, second.before) + sharedLength(first.after, second.after)
}

/**
 * The stored position of a mention is approximate: returns the search result with the most context in common, then the
 * nearest.
 */
export function matchSearchResult<Result extends Locator>(
  target: Locator,
  results: readonly Result[],
): Result | null {
  const inChapter = results.filter(({ href }) => withoutFragment(href) === withoutFragment(target.href))
  const ranked = (inChapter.length ? inChapter : results).map((result) => {
    const score = sharedContext(target, result)
    const distance = Math.abs((result.locations?.progression ?? 0) - (target.locations?.progression ?? 0))
    return { result, score, distance }
  })
  return ranked.toSorted((a, b) => b.score - a.score || a.distance - b.distance)[0]?.result ?? null
}

/**
 * Returns whether a search result is the mention itself. The number of results is limited, so the best match for a
 * frequent name can be another mention in an earlier chapter.
 */
export function isSameMention(target: Locator, result: Locator): boolean {
  return (
    withoutFragment(result.href) === withoutFragment(target.href) ||
    sharedContext(target, result) >= CONVINCING_CONTEXT
  )
}
