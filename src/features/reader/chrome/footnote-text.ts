import { decodeReferences, replaceTags, withoutCode } from '#app/lib/text/markup.ts'

const BLOCK_TAG = /<\/?(?:p|div|br|li|ul|ol|h[1-6]|blockquote|tr|section|aside)\b[^>]*>/gi

/** A note as plain lines. The result is only ever shown as text. */
export const footnoteHtmlToText = (html: string): string =>
  decodeReferences(replaceTags(replaceTags(withoutCode(html), BLOCK_TAG, '\n'), /<[^>]*>/g, ''))
    .split('\n')
    .map((line) => line.replace(/[ \t\u00A0]+/g, ' ').trim())
    .filter(Boolean)
    .join('\n')
