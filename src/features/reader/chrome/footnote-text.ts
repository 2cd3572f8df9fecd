import { replaceTags, withoutCode } from '#app/lib/markup.ts'

const NAMED_CHARACTERS = new Map(
  Object.entries({
    amp: '&',
    lt: '<',
    gt: '>',
    quot: '"',
    apos: "'",
    nbsp: '\u00A0',
    hellip: '…',
    mdash: '—',
    ndash: '–',
    lsquo: '‘',
    rsquo: '’',
    ldquo: '“',
    rdquo: '”',
  }),
)
const BLOCK_TAG = /<\/?(?:p|div|br|li|ul|ol|h[1-6]|blockquote|tr|section|aside)\b[^>]*>/gi
const LAST_CODE_POINT = 0x10ffff

function decodeReference(whole: string, hex?: string, decimal?: string, name?: string): string {
  if (name) return NAMED_CHARACTERS.get(name.toLowerCase()) ?? whole
  const code = hex ? parseInt(hex, 16) : Number(decimal)
  return code <= LAST_CODE_POINT ? String.fromCodePoint(code) : whole
}

/** A note as plain lines. The result is only ever shown as text. */
export const footnoteHtmlToText = (html: string): string =>
  replaceTags(replaceTags(withoutCode(html), BLOCK_TAG, '\n'), /<[^>]*>/g, '')
    .replace(/&(?:#x([\da-f]+)|#(\d+)|([a-z]+));/gi, decodeReference)
    .split('\n')
    .map((line) => line.replace(/[ \t\u00A0]+/g, ' ').trim())
    .filter(Boolean)
    .join('\n')
