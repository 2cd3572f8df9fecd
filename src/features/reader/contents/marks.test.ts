import { beforeAll, expect, test } from 'vitest'
import { db } from '#app/database/handles.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { store } from '#app/startup/store.ts'
import { openLibrary } from '../../../../test/library.ts'
import { addBooks, addChapters } from '../../../../test/small-library.ts'
import { createBookmark } from './annotations.ts'
import { annotationEndpoints } from './endpoints.ts'

beforeAll(openLibrary)

test('bookmarks of an edition that was replaced lead to the same chapter, else to the same share of the book', async () => {
  await addBooks({ book: { ebook: 'DOWNLOADED' } })
  await addChapters([1, 1, 1, 1])
  const page = (number: number) => ({
    href: `${number}.xhtml`,
    type: 'text/html',
    locations: { progression: 0, totalProgression: (number - 1) / 4, position: number },
  })
  await db
    .updateTable('ebook')
    .set({ positions: JSON.stringify([1, 2, 3, 4].map(page)) })
    .execute()
  const mark = (href: string, title: string, totalProgression: number): Locator => ({
    href,
    title,
    type: 'text/html',
    locations: { progression: 0.4, totalProgression },
  })
  const marks = [
    mark('old/part1.htm', 'Chapter Two', 0.1),
    mark('3.xhtml', 'Chapter 3', 0.6),
    mark('old/part9.htm', 'A Title of Its Own', 0.8),
  ]
  for (const [at, locator] of marks.entries())
    await createBookmark({ uuid: String(at), bookUuid: 'book', locator: JSON.stringify(locator) })
  const { getBookBookmarks } = annotationEndpoints.endpoints
  const { data } = await store.dispatch(getBookBookmarks.initiate({ bookUuid: 'book' }))
  expect(data?.map(({ locator: { href, locations } }) => [href, locations?.progression])).toEqual([
    ['2.xhtml', 0.4],
    ['3.xhtml', 0.4],
    ['4.xhtml', 0],
  ])
})
