import { decodeReferences, replaceTags, withoutCode } from './markup.ts'

const BLOCK_TAG = /<\/?(?:p|div|br|li|h[1-6]|tr|td|section|article|blockquote|figcaption|dd|dt)\b[^>]*>/gi

/** Returns the plain text of HTML, with one line for each block. */
export const htmlToText = (html: string | null | undefined): string =>
  decodeReferences(
    replaceTags(replaceTags(withoutCode(html ?? '', ' '), BLOCK_TAG, '\n'), /<[^>]+>/g, '')
      .replace(/[^\S\n]+/g, ' ')
      .replace(/\n{2,}/g, '\n')
      .replace(/[ \t]*\n[ \t]*/g, '\n'),
    { nbsp: ' ', mdash: '-', ndash: '-' },
  ).trim()
