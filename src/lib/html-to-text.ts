import { replaceTags, withoutCode } from './markup.ts'

const NAMED_REFERENCES = new Map(
  Object.entries({
    amp: '&',
    lt: '<',
    gt: '>',
    quot: '"',
    apos: "'",
    nbsp: ' ',
    mdash: '-',
    ndash: '-',
    hellip: '…',
    rsquo: '’',
    lsquo: '‘',
    rdquo: '”',
    ldquo: '“',
  }),
)
const BLOCK_TAG = /<\/?(?:p|div|br|li|h[1-6]|tr|td|section|article|blockquote|figcaption|dd|dt)\b[^>]*>/gi
const MAX_CODE_POINT = 0x10ffff

function decodeReference(reference: string, body: string): string {
  if (!body.startsWith('#')) return NAMED_REFERENCES.get(body) ?? reference
  const code = body[1] === 'x' ? parseInt(body.slice(2), 16) : parseInt(body.slice(1), 10)
  return code <= MAX_CODE_POINT ? String.fromCodePoint(code) : reference
}

/** Returns the plain text of HTML, with one line for each block. */
export const htmlToText = (html: string | null | undefined): string =>
  replaceTags(replaceTags(withoutCode(html ?? '', ' '), BLOCK_TAG, '\n'), /<[^>]+>/g, '')
    .replace(/[^\S\n]+/g, ' ')
    .replace(/\n{2,}/g, '\n')
    .replace(/[ \t]*\n[ \t]*/g, '\n')
    .replace(/&(#x?[\da-fA-F]+|[a-zA-Z]+);/g, decodeReference)
    .trim()
