const keywordSizes: Record<string, number> = {
  'xx-small': 0.5625,
  'x-small': 0.625,
  small: 0.8125,
  medium: 1,
  large: 1.125,
  'x-large': 1.5,
  'xx-large': 2,
}
const orientations: Record<string, string> = {
  'vertical-right': 'mixed',
  'rotate-normal': 'mixed',
  'rotate-right': 'sideways',
  'sideways-right': 'sideways',
}

/** Replaces the prefixed properties of EPUB 3.0 by those that browsers know. */
const prefixed = (css: string) =>
  css
    .replace(
      /-epub-text-combine(-horizontal)?\s*:\s*(all|horizontal|digits[^;}]*)/gi,
      'text-combine-upright: all',
    )
    .replace(/-epub-text-combine(-horizontal)?(?=\s*:)/gi, 'text-combine-upright')
    .replace(
      /-epub-text-orientation\s*:\s*([\w-]+)/gi,
      (_, value: string) => `text-orientation: ${orientations[value.toLowerCase()] ?? value}`,
    )
    .replace(/-epub-text-underline-position\s*:\s*alphabetic/gi, 'text-underline-position: auto')
    // Chromium lacks this value, so `widenLetters` replaces the letters themselves
    .replace(/text-transform\s*:\s*(-epub-fullwidth|full-width)/gi, '--full-width: 1')
    .replace(/(^|[{;\s"'])-epub-(?=[a-z-]+\s*:)/gi, '$1')

/**
 * A book's colours are for light pages, because dark ones have only the reader's. The computer's own scheme, for which the
 * book may have others, doesn't tell what the page looks like.
 */
const forLightPages = (css: string) =>
  css.replace(/\(\s*prefers-color-scheme\s*:\s*(light|dark)\s*\)/gi, (_, scheme: string) =>
    scheme.toLowerCase() === 'light' ? '(min-width: 0)' : '(max-width: -1px)',
  )

/**
 * Adapts a book's style sheet to the pages. The reader's text size and alignment also apply where the book gives absolute
 * values, and viewport units refer to the page, not to the long strip that a chapter is laid out on. Fixed pages don't set
 * these variables, and so keep the book's values.
 */
export const bookStyles = (css: string): string =>
  forLightPages(prefixed(css))
    .replace(
      /url\([^()]*\)|(?<![\w#%.-])(-?(?:\d+(?:\.\d+)?|\.\d+))(vw|vh|vmin|vmax)\b/gi,
      (whole, n?: string, unit = '') => {
        if (n === undefined) return whole
        const length = `var(--page-${unit.toLowerCase()}, 1${unit})`
        return `calc(${n} * ${length})`
      },
    )
    // The text may have soft hyphens, which `word-break` alone wouldn't stop
    .replace(/(?<![\w(-])word-break\s*:\s*keep-all/gi, 'hyphens: none; $&')
    .replace(/page-break-inside\s*:/gi, 'break-inside:')
    .replace(
      /(?:page-)?break-(before|after)\s*:\s*(?:always|page|left|right|recto|verso)\b(\s*!important)?/gi,
      // Firefox only knows the first, by which `addBreaks` finds the breaks that it has to make itself
      'break-$1: page$2; break-$1: column$2',
    )
    .replace(/page-break-(before|after)\s*:/gi, 'break-$1:')
    .replace(/(font-size\s*:\s*)([\d.]+(?:px|pt|pc|cm|mm|in))\b/gi, '$1calc($2 * var(--text-scale, 1))')
    .replace(
      /(font-size\s*:\s*)(xx-small|x-small|small|medium|large|x-large|xx-large)\b/gi,
      (_, name: string, size: string) =>
        `${name}calc(${keywordSizes[size.toLowerCase()]! * 16}px * var(--text-scale, 1))`,
    )
    .replace(/text-align\s*:\s*justify\b/gi, 'text-align: var(--text-align, justify)')
    // It would tear the words of justified lines apart
    .replace(/(text-wrap(?:-style)?\s*:\s*)pretty\b/gi, '$1var(--text-wrap, pretty)')
