import type { Chapter, Presentation } from '#host/publications/manifest.ts'

/**
 * What is laid out together: a chapter that flows over as many pages as it needs, or one page of a fixed size, or two of
 * them side by side. `chapters` are places in the reading order, from left to right.
 */
export type Stretch = {
  chapters: number[]
  fixed: boolean
  scrolled: boolean
  /** The half of an open book on which a page that stands alone lies, or a flowing chapter begins, if the book says so. */
  side?: 'left' | 'right'
  /** False: passed over when paging, reached by links only. */
  linear: boolean
}

type Window = {
  presentation: Presentation
  direction: 'ltr' | 'rtl'
  landscape: boolean
  /** The first page stands alone, as the front of a printed book does. */
  coverFirst: boolean
}

export function stretchesOf(
  readingOrder: Chapter[],
  { presentation, direction, landscape, coverFirst }: Window,
): Stretch[] {
  const stretches: Stretch[] = []
  const first = direction === 'rtl' ? 'right' : 'left'
  // the page that still has room beside it
  let open: Stretch | undefined
  readingOrder.forEach(({ properties = {} }, index) => {
    const { layout, flow, spread, page, linear } = { ...presentation, ...properties }
    const fixed = layout === 'fixed'
    const alone: Stretch = {
      chapters: [index],
      fixed,
      scrolled: !fixed && (flow?.startsWith('scrolled') ?? false),
      linear: linear !== false,
    }
    const paired = fixed && alone.linear && spread !== 'none' && (landscape || spread === 'both')
    if ((page === 'left' || page === 'right') && (paired || !fixed)) alone.side = page
    const side = page ?? (open ? 'second' : 'first')
    const opens = side === 'first' || side === first
    if (paired && open && !opens && side !== 'center') {
      open.chapters = direction === 'rtl' ? [index, ...open.chapters] : [...open.chapters, index]
      open = undefined
      return
    }
    stretches.push(alone)
    const cover = index === 0 && coverFirst && !page
    open = paired && opens && !cover ? alone : undefined
  })
  return stretches
}

/** The next stretch in that direction that paging doesn't pass over. */
export function nextStretch(stretches: Stretch[], from: number, step: 1 | -1): number | undefined {
  for (let at = from + step; stretches[at]; at += step) if (stretches[at]!.linear) return at
}
