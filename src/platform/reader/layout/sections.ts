import type { Chapter, Presentation } from '#host/publications/manifest.ts'

/**
 * A part of the book that is laid out together: a chapter that flows over several pages, a fixed page, or two of them
 * side by side. `chapters` are indexes in the reading order, from left to right.
 */
export type Section = {
  chapters: number[]
  fixed: boolean
  scrolled: boolean
  /** The half of a spread on which a single page is or a flowing chapter begins, if the book specifies it. */
  side?: 'left' | 'right'
  /** False for a section that paging skips: only links lead there. */
  linear: boolean
}

type Spreads = {
  presentation: Presentation
  direction: 'ltr' | 'rtl'
  landscape: boolean
  /** The first page is shown alone, like the front of a printed book. */
  coverFirst: boolean
}

export function sectionsOf(
  readingOrder: Chapter[],
  { presentation, direction, landscape, coverFirst }: Spreads,
): Section[] {
  const sections: Section[] = []
  const first = direction === 'rtl' ? 'right' : 'left'
  // The page with free space beside it
  let open: Section | undefined
  readingOrder.forEach(({ properties = {} }, index) => {
    const { layout, flow, spread, page, linear } = { ...presentation, ...properties }
    const fixed = layout === 'fixed'
    const alone: Section = {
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
    sections.push(alone)
    const cover = index === 0 && coverFirst && !page
    open = paired && opens && !cover ? alone : undefined
  })
  return sections
}

/** The sections of an open book. They change when its fixed pages are shown side by side, or no longer. */
export function sectionPlan(readingOrder: Chapter[], spreads: Spreads) {
  let { landscape } = spreads
  let sections = sectionsOf(readingOrder, spreads)
  return {
    all: () => sections,
    /** Returns the section that contains this chapter. */
    with: (chapter: number) => sections.find(({ chapters }) => chapters.includes(chapter)),
    /** The first chapter that paging doesn't skip. */
    firstChapter: Math.max(
      0,
      readingOrder.findIndex(({ properties }) => properties?.linear !== false),
    ),
    /** Adapts the sections to the view's orientation. Returns whether they changed. */
    rotate(toLandscape: boolean): boolean {
      if (toLandscape === landscape || !sections.some(({ fixed }) => fixed)) return false
      landscape = toLandscape
      sections = sectionsOf(readingOrder, { ...spreads, landscape })
      return true
    },
  }
}

/** Returns the index of the next section in that direction that paging doesn't skip. */
export function nextSection(sections: Section[], from: number, step: 1 | -1): number | undefined {
  for (let at = from + step; sections[at]; at += step) if (sections[at]!.linear) return at
}
