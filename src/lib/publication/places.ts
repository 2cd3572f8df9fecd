import type { Locator } from './locator.ts'

type Layout = { layout?: string }
type Chapter = { href: string; type: string; title?: string; properties?: Layout }
type Contents = { metadata: { presentation: Layout }; readingOrder: readonly Chapter[] }

/**
 * The number of compressed bytes per position. Positions don't depend on the text size, so they are the same for
 * everybody.
 */
const positionBytes = 1024
const positionsAtMost = 20_000
/** Corrects rounding errors: 15 / 22 * 22 is less than 15. */
const rounding = 1e-6

const isFlowing = ({ type, properties }: Chapter, { metadata }: Contents) =>
  /html/.test(type) && (properties?.layout ?? metadata.presentation.layout) !== 'fixed'

/** Computes the book's positions, and locators between them. */
export function placesIn(manifest: Contents, packedSizeOf: (href: string) => number) {
  const chapters = manifest.readingOrder
  const counts = chapters.map((chapter) =>
    isFlowing(chapter, manifest)
      ? Math.min(positionsAtMost, Math.max(1, Math.ceil(packedSizeOf(chapter.href) / positionBytes)))
      : 1,
  )
  const before = [0]
  for (const count of counts) before.push(before.at(-1)! + count)
  const total = before.at(-1)!
  const indexes = Map.groupBy(chapters.keys(), (index) => chapters[index]!.href)

  function at(chapter: number, progression: number, fragment?: string, text?: Locator['text']): Locator {
    const within = Math.min(1, Math.max(0, progression))
    const count = counts[chapter]!
    const { href, type, title } = chapters[chapter]!
    return {
      href,
      type,
      ...(title && { title }),
      locations: {
        ...(fragment !== undefined && { fragments: [fragment] }),
        progression: within,
        position: before[chapter]! + Math.min(count - 1, Math.floor(within * count + rounding)) + 1,
        totalProgression: (before[chapter]! + within * count) / total,
      },
      ...(text && { text }),
    }
  }
  return {
    at,
    counts,
    all: () =>
      counts.flatMap((count, chapter) =>
        Array.from({ length: count }, (_, index) => at(chapter, index / count)),
      ),
    /** Returns the chapter of a document. If it occurs several times, the one that contains the position. */
    chapterAt(href: string, position?: number): number | undefined {
      const found = indexes.get(href)
      return (
        found?.find(
          (index) => position !== undefined && position > before[index]! && position <= before[index + 1]!,
        ) ?? found?.[0]
      )
    },
    /** Returns the place at a fraction of the book. For positions of other copies, whose files have other names. */
    atShare(share: number): { chapter: number; progression: number } {
      const place = Math.min(1, Math.max(0, share)) * total
      const chapter = Math.max(
        0,
        before.findLastIndex((start, index) => start <= place && index < counts.length),
      )
      return { chapter, progression: Math.min(1, (place - before[chapter]!) / counts[chapter]!) }
    },
  }
}
