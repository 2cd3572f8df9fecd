import { beforeAll, expect, test } from 'vitest'
import { db } from '#app/database/handles.ts'
import { store } from '#app/startup/store.ts'
import { openLibrary } from '../../../../test/library.ts'
import { annotationEndpoints } from './endpoints.ts'

const { createHighlight, deleteHighlight, getBookHighlights } = annotationEndpoints.endpoints

const at = (totalProgression?: number, progression?: number) => ({
  href: 'a.html',
  type: 'text/html',
  locations: { totalProgression, progression },
})
const add = (highlightId: string, locator: ReturnType<typeof at>, bookUuid = 'book') =>
  store.dispatch(createHighlight.initiate({ bookUuid, highlightId, color: 'yellow', locator })).unwrap()
const highlights = async () => {
  const read = getBookHighlights.initiate({ bookUuid: 'book' }, { forceRefetch: true })
  return (await store.dispatch(read).unwrap()).map(({ uuid }) => uuid)
}

beforeAll(async () => {
  await openLibrary()
  await db.insertInto('book').values({ uuid: 'book', title: 'A book' }).execute()
})

test('highlights come as they stand in the book, those without a place first', async () => {
  await add('end', at(0.9))
  await add('later', at(0.5, 0.8))
  await add('earlier', at(0.5))
  await add('somewhere', at())
  await add('of no book', at(0.1), 'deleted meanwhile')
  expect(await highlights()).toEqual(['somewhere', 'earlier', 'later', 'end'])
})

test('a highlight of a book without a server is deleted', async () => {
  await store.dispatch(deleteHighlight.initiate({ uuid: 'end' })).unwrap()
  await expect.poll(highlights).toEqual(['somewhere', 'earlier', 'later'])
})
