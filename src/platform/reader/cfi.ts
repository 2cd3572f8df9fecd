import { fake, fromRange, joinIndir } from 'foliate-js/epubcfi.js'
import type { ChapterLoader } from './document/chapter-loader.ts'
import { readChapterText } from './document/chapter-text.ts'

/**
 * Returns the EPUB CFI of a range of characters. It counts the elements of the original file, because the displayed
 * page has others.
 */
export async function cfiOf(
  loader: ChapterLoader,
  { href, index }: { href: string; index: number },
  from: number,
  to: number,
): Promise<string> {
  const range = readChapterText(await loader.original(href)).rangeOf(from, to)
  return joinIndir(fake.fromIndex(index), fromRange(range))
}
