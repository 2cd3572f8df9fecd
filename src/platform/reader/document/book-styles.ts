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

/** The old names that books still use, in the words of today's browsers. */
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
    // Chromium lacks the value: the letters themselves are exchanged once the page is there
    .replace(/text-transform\s*:\s*(-epub-fullwidth|full-width)/gi, '--full-width: 1')
    .replace(/(^|[{;\s"'])-epub-(?=[a-z-]+\s*:)/gi, '$1')

/**
 * A book's styles as the pages need them. The reader's text size and alignment reach also what the book sets in absolute
 * terms, and sizes taken from the window are those of the page, not of the long strip that a chapter lies on. Pages of a
 * fixed size set none of these variables, and keep what the book says.
 */
export const bookStyles = (css: string): string =>
  prefixed(css)
    .replace(
      /url\([^()]*\)|(?<![\w#%.-])(-?(?:\d+(?:\.\d+)?|\.\d+))(vw|vh|vmin|vmax)\b/gi,
      (whole, n?: string, unit = '') => {
        if (n === undefined) return whole
        const length = `var(--page-${unit.toLowerCase()}, 1${unit})`
        return `calc(${n} * ${length})`
      },
    )
    // soft hyphens are put in before any style is known
    .replace(/(?<![\w(-])word-break\s*:\s*keep-all/gi, 'hyphens: none; $&')
    .replace(/page-break-inside\s*:/gi, 'break-inside:')
    .replace(
      /(?:page-)?break-(before|after)\s*:\s*(always|page|left|right|recto|verso)\b/gi,
      'break-$1: column',
    )
    .replace(/page-break-(before|after)\s*:/gi, 'break-$1:')
    .replace(/(font-size\s*:\s*)([\d.]+(?:px|pt|pc|cm|mm|in))\b/gi, '$1calc($2 * var(--text-scale, 1))')
    .replace(
      /(font-size\s*:\s*)(xx-small|x-small|small|medium|large|x-large|xx-large)\b/gi,
      (_, name: string, size: string) =>
        `${name}calc(${keywordSizes[size.toLowerCase()]! * 16}px * var(--text-scale, 1))`,
    )
    .replace(/text-align\s*:\s*justify\b/gi, 'text-align: var(--text-align, justify)')
