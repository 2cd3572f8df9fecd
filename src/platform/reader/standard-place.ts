import { fake, fromRange, joinIndir } from 'foliate-js/epubcfi.js'
import type { ChapterLoader } from './document/chapter-loader.ts'
import { readChapterText } from './document/chapter-text.ts'

/**
 * Where some words stand as all reading systems write it (an EPUB CFI). It counts the elements and letters of the file
 * itself, which the page on the screen no longer has as they were.
 */
export async function standardPlace(
  loader: ChapterLoader,
  { href, index }: { href: string; index: number },
  from: number,
  to: number,
): Promise<string> {
  const range = readChapterText(await loader.original(href)).rangeOf(from, to)
  return joinIndir(fake.fromIndex(index), fromRange(range))
}
