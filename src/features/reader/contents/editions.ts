import { readBook, readBookPositions } from '#app/features/playback/cached-reads.ts'
import { isInEdition, placeInEdition } from '#app/lib/publication/editions.ts'
import { compareLocators, type Locator } from '#app/lib/publication/locator.ts'
import type { AppDispatch } from '#app/store/types.ts'

export const inReadingOrder = <Mark extends { locator: Locator }>(marks: readonly Mark[]): Mark[] =>
  marks.toSorted((a, b) => compareLocators(a.locator, b.locator))

/** Moves the marks of another edition, such as a deleted or replaced one, to their places in this one. */
export async function inThisEdition<Mark extends { locator: Locator }>(
  marks: Mark[],
  bookUuid: string,
  dispatch: AppDispatch,
): Promise<Mark[]> {
  const book = marks.length ? await readBook(dispatch, bookUuid) : null
  const editions = [
    { format: 'ebook', manifest: book?.ebook?.manifest },
    { format: 'readaloud', manifest: book?.readaloud?.epubManifest },
  ] as const
  const [edition] = editions.filter(({ manifest }) => manifest?.readingOrder?.length)
  const isHere = ({ locator }: Mark) =>
    editions.some(({ manifest }) => manifest?.readingOrder?.length && isInEdition(manifest, locator))
  if (!edition?.manifest || marks.every(isHere)) return marks
  const { format, manifest } = edition
  const pages = await readBookPositions(dispatch, { bookUuid, format })
  return marks.map((mark) =>
    isHere(mark) ? mark : { ...mark, locator: placeInEdition(manifest, mark.locator, pages) },
  )
}
