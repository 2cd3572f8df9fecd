import { mixHex, parseHex } from '#app/lib/theme/color-scheme.ts'
import { contrast } from '#app/lib/theme/legible-text.ts'
import { booksOwn, type Lines, type Typeface } from '#app/platform/reader/document/typefaces.ts'
import type { Size } from './page-size.ts'

export type ColorTheme = { foreground: string; background: string }
/** The colours for which fixed pages and drawings are made. */
export const paper: ColorTheme = { foreground: '#1c1c1e', background: '#ffffff' }
/** How the reader wants pages to look. */
export type Look = {
  fontScale: number
  lineHeight: number
  textAlign: 'justify' | 'left'
  fontFamily: string
  colorTheme: ColorTheme
  readaloudColor: string
}

/** The font size, in pixels, for a text size of 1. */
const baseSize = ({ width }: Size) => (width >= 700 ? 18 : 16)
const textSize = ({ fontScale }: Pick<Look, 'fontScale'>, window: Size) => baseSize(window) * fontScale
export function linesOf(look: Pick<Look, 'fontScale' | 'lineHeight'>, window: Size): Lines {
  const size = textSize(look, window)
  // Whole pixels, so that all lines are equally far apart
  return { size, line: Math.round(look.lineHeight * size) }
}

export const isDark = (background: string) =>
  parseHex(background) !== undefined && contrast(background, '#ffffff') > contrast(background, '#000000')

export const markColors: Record<string, string> = {
  yellow: '#ffff00',
  red: '#ff0000',
  green: '#00ff00',
  blue: '#0000ff',
  magenta: '#ff00ff',
}
/** The opacity of a highlight. Dark pages need more, but only as long as the text can be read. */
function opacityOn({ foreground, background }: ColorTheme, color: string): number {
  if (!isDark(background)) return 0.3
  const isLegible = (strength: number) => contrast(foreground, mixHex(background, color, strength)) >= 4.5
  return [0.5, 0.45, 0.4, 0.35, 0.3].find(isLegible) ?? 0.25
}

/** The style sheet for highlights, on all kinds of pages. */
export function markStyles({ colorTheme, readaloudColor }: Look): string {
  /** Takes one of the names above, or a colour that the user has picked. */
  const tint = (name: string) => {
    const color = markColors[name] ?? name
    return `color-mix(in srgb, ${color} ${100 * opacityOn(colorTheme, color)}%, transparent)`
  }
  const marks = Object.keys(markColors).map(
    (color) => `::highlight(lectern-${color}) { background-color: ${tint(color)} }`,
  )
  const current = isDark(colorTheme.background) ? 'rgb(255, 160, 30); color: #000' : 'rgba(255, 140, 0, 0.7)'
  return `::selection { background-color: color-mix(in srgb, #6aa8ff 40%, transparent) }
${marks.join('\n')}
::highlight(lectern-found) { background-color: rgba(255, 170, 0, 0.3) }
::highlight(lectern-current) { background-color: ${current} }
::highlight(lectern-narrated) { background-color: ${tint(readaloudColor)} }
.lectern-spoken { outline: 4px solid color-mix(in srgb, ${readaloudColor}, currentColor 25%) !important; outline-offset: 2px }`
}

/** Languages whose letters the app's typefaces lack: their books keep their own fonts. */
const otherScripts =
  /^(ar|fa|ur|ps|ug|he|yi|ja|zh|ko|hi|mr|ne|bn|ta|te|kn|ml|gu|pa|si|th|lo|km|my|ka|hy|am|bo)\b/i

/** Justified lines that are shorter than so many times the font size have ugly gaps. OpenDyslexic has wide letters. */
const shortest = (fontFamily: string) => (fontFamily === 'OpenDyslexic' ? 24 : 14)

/** Fonts with braces and roots that grow. Without this list, a browser on Linux can choose one that lacks them. */
const mathFonts =
  "'STIX Two Math', 'Cambria Math', 'Latin Modern Math', 'Libertinus Math', 'DejaVu Math TeX Gyre', math"

const paragraphs = 'p, li, dd, dt, blockquote, div, section, article'
const written =
  ':not(code, pre, kbd, samp, tt, var, math, math *, svg, svg *, pre *, code *, .lectern-typeface)'

/** The style sheets for flowing text: one that the book may override, and one that it may not. `page` is the size of one column. */
export function pageStyles(
  look: Look,
  {
    page,
    window,
    language,
    rules,
    isCustom,
  }: { page: Size; window: Size; language: string } & Pick<Typeface, 'rules' | 'isCustom'>,
): [before: string, after: string] {
  const { colorTheme, fontFamily } = look
  const dark = isDark(colorTheme.background)
  const { size, line } = linesOf(look, window)
  const lineHeight = ((line + 0.01) / size).toFixed(5)
  const isNarrow = page.width < size * shortest(fontFamily) && !/^(ja|zh|ko)\b/i.test(language)
  const align = look.textAlign === 'left' || isNarrow ? 'start' : 'justify'
  const fallback = fontFamily === 'Ravurozur' ? 'sans-serif' : 'Literata, serif'
  const family = fontFamily === booksOwn ? fallback : `${JSON.stringify(fontFamily)}, ${fallback}`
  const units = { vw: page.width, vh: page.height, vmin: Math.min(page.width, page.height) }
  const before = `@namespace epub 'http://www.idpf.org/2007/ops';
${rules}
html {
  font-family: ${family};
  font-size: ${size}px;
  text-align: var(--text-align);
  hyphens: auto;
  hanging-punctuation: first;
  font-optical-sizing: auto;
  font-kerning: normal;
  font-variant-ligatures: common-ligatures;
  -webkit-text-size-adjust: none;
}
p { orphans: 2; widows: 2; text-wrap: var(--text-wrap) }
/* where Safari keeps two lines together, it loses lines with letters of both directions */
@supports (hanging-punctuation: first) { p:dir(rtl) { orphans: 1; widows: 1 } }
a { overflow-wrap: break-word }
li, dt, td, th, nav, address, p:has(code, kbd, samp, tt) { text-align: start }
nav { hyphens: manual }
nav ol { list-style: none }
img[width][height] { height: auto }
[epub|type~="noteref"], [role="doc-noteref"] { vertical-align: super; font-size: 0.75em; line-height: 0 }
h1, h2, h3, h4, h5, h6 { line-height: 1.25; break-after: avoid; break-inside: avoid; hyphens: manual; text-justify: none }
figure, tr, thead { break-inside: avoid }
thead { break-after: avoid }
figure { margin-inline: 0 }
/* old editors indent text by many of them */
blockquote { margin-inline: min(40px, 8%) }
figcaption { font-size: 0.85em; text-align: start }
sup, sub { line-height: 0 }
table { border-collapse: collapse; font-size: 0.9em; hyphens: manual; text-align: start; overflow-wrap: normal }
td, th { padding-inline: 0.4em }
pre { font-size: 0.85em; hyphens: none; text-align: start }
math { font-family: ${mathFonts} }
math:has(mfrac) { padding-block: 0.2em }
math, .lectern-lines > * { white-space: nowrap }
a:any-link { color: inherit; text-decoration: underline; text-decoration-color: color-mix(in srgb, currentColor 40%, transparent); text-underline-offset: 0.15em }
.lectern-notice { border: 1px solid currentColor; border-radius: 0.5em; padding: 0.5em 0.75em; font-size: 0.85em; opacity: 0.7; text-align: start; text-indent: 0 }
.lectern-lines { text-align: center; line-height: 2; white-space: normal }
.lectern-lines, .lectern-around-lines { display: block }
.lectern-around-placed { position: relative }
.lectern-lines > * { display: inline math }
.lectern-lines > :is(mi, mn, mo, mtext) { display: inline-block }
.lectern-lines > mo { margin-inline: 0.25em }
.lectern-note { display: none !important }
lectern-part { display: block }
lectern-part + lectern-part { text-indent: 0 }
/* for Firefox, where a heading may be the last line of a page: as it can't be divided, it takes two lines along */
.lectern-with-next::after { content: ''; display: block; block-size: var(--next); margin-block-end: calc(-1 * var(--next)) }
.lectern-picture { box-sizing: border-box; min-height: calc(100vh - 1px); display: flex; flex-direction: column; justify-content: center; text-align: center }
.lectern-picture :is(img, svg) { display: block; margin-inline: auto }`

  const keepsOwnFont = fontFamily === booksOwn || (!isCustom && otherScripts.test(language))
  const after = `:root {
  --text-scale: ${size / 16};
  --page-scale: ${size / 16};
  --text-align: ${align};
  --text-wrap: ${align === 'justify' ? 'auto' : 'pretty'};
  --page-vw: ${units.vw / 100}px;
  --page-vh: ${units.vh / 100}px;
  --page-vmin: ${units.vmin / 100}px;
  --page-vmax: ${Math.max(units.vw, units.vh) / 100}px;
  font-size: ${size}px !important;
  background: ${colorTheme.background} !important;
}
/* a book may have a colour of its own for its text while it is read aloud */
html, :root:not(.lectern-playing) { color: ${colorTheme.foreground} }
.lectern-break-words { overflow-wrap: break-word !important }
.lectern-ragged { text-align: start !important }
.lectern-verse { hyphens: none }
.lectern-breakable { overflow: visible !important; contain: none !important; max-block-size: none !important; block-size: auto !important }
.lectern-unboxed { display: block !important }
.lectern-scrolls { display: block !important; overflow: auto !important; max-inline-size: 100% !important; max-block-size: calc(90 * var(--page-vh)) }
.lectern-new-page { break-before: page !important; break-before: column !important }
lectern-break.lectern-start { display: none !important }
.lectern-unplaced { inline-size: auto !important; block-size: auto !important; overflow: visible !important }
.lectern-unplaced * { position: static !important; inline-size: auto !important; block-size: auto !important; white-space: normal !important }
.lectern-unplaced :not(:has(> *)) { display: block !important }
.lectern-recolored { color: ${colorTheme.foreground} !important }
.lectern-own-color { color: var(--own-color) !important }
.lectern-shrunk, .lectern-small { font-size: var(--size) !important; --text-scale: calc(var(--page-scale) * var(--share)) }
.lectern-fluid, .lectern-fluid :is(table, td, th, col) { inline-size: auto !important; min-inline-size: 0 !important }
.lectern-divided, .lectern-divided > :is(thead, tbody, tfoot), .lectern-stacked, .lectern-stacked > * { display: block !important; inline-size: auto !important }
.lectern-divided > :is(col, colgroup) { display: none !important }
.lectern-row { display: table !important; table-layout: fixed !important; inline-size: 0 !important; margin-inline-start: var(--indent) !important }
.lectern-row > * { box-sizing: border-box !important; inline-size: var(--width) !important }
.lectern-narrowed { box-sizing: border-box !important; min-inline-size: 0 !important; max-inline-size: 100% !important }
math.lectern-scrolls:not(.lectern-lines, .lectern-around-lines) { display: block math !important }
.lectern-start { break-before: auto !important; break-inside: auto !important; break-after: auto !important }
.lectern-flush { margin-block-start: 0 !important; padding-block-start: 0 !important }
body { width: auto !important; height: auto !important; min-width: 0 !important; overflow: visible !important; background: none !important; padding-inline: 0 !important }
.lectern-one-column { columns: auto !important }
body.lectern-centered { width: fit-content !important; margin-inline: auto !important }
html, body, ${paragraphs} { line-height: ${lineHeight} !important }
pre { white-space: pre-wrap !important; overflow-wrap: anywhere }
img, svg, video { max-width: 100% }
${keepsOwnFont ? '' : `body, body ${written} { font-family: inherit !important }`}
${
  dark
    ? `body, body :not(svg, svg *, img, video, mark) { color: inherit !important; background-color: transparent !important; border-color: color-mix(in srgb, currentColor 40%, transparent) !important }
/* drawings are black on nothing */
img, svg:not(:has(image)) { background-color: ${paper.background} !important; color: ${paper.foreground} }
a:any-link { color: color-mix(in srgb, ${colorTheme.foreground}, #6aa8ff 45%) !important }`
    : ''
}
${markStyles(look)}`
  return [before, after]
}
