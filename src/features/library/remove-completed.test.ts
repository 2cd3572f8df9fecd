import { beforeAll, expect, test } from 'vitest'
import { db } from '#app/database/handles.ts'
import { setLinkingMode } from '#app/database/links/linking-mode.ts'
import { addBookToList, createList, getListBookUuids } from '#app/database/shelves/reading-lists.ts'
import { getStatusByName, upsertBookStatus } from '#app/database/shelves/statuses.ts'
import { store } from '#app/startup/store.ts'
import { fillLibrary, openLibrary, uuidOf } from '../../../test/library.ts'
import { bookRecordEndpoints } from './book-endpoints.ts'
import { listEndpoints } from './list-endpoints.ts'

const { updateStatus } = bookRecordEndpoints.endpoints
const { updateList } = listEndpoints.endpoints
// The tenth book is a copy of the ninth
const [first, second, original, copy] = [0, 2, 8, 9].map((number) => uuidOf('book', number)) as [
  string,
  string,
  string,
  string,
]
beforeAll(async () => {
  await openLibrary()
  await fillLibrary(10)
  setLinkingMode(true)
  await db.deleteFrom('bookToStatus').execute()
})

test('completed books leave the lists of what is still to be read', async () => {
  const completed = (await getStatusByName('Completed')).uuid
  const [toRead, all] = [await createList('To read'), await createList('All')]
  for (const list of [toRead, all]) for (const book of [first, second, copy]) await addBookToList(book, list)
  const onList = () => getListBookUuids(toRead, 9).then((uuids) => uuids.toSorted())

  await upsertBookStatus(first, completed)
  await store.dispatch(updateList.initiate({ uuid: toRead, patch: { name: 'Soon' } })).unwrap()
  expect(await onList()).toEqual([first, second, copy])
  await store.dispatch(updateList.initiate({ uuid: toRead, patch: { autoRemoveCompleted: true } })).unwrap()
  await expect.poll(() => onList()).toEqual([second, copy])

  // The other copy was marked as completed
  await store.dispatch(updateStatus.initiate({ bookUuid: original, statusUuid: completed })).unwrap()
  await expect.poll(() => onList()).toEqual([second])
  expect(await getListBookUuids(all, 9)).toHaveLength(3)
})
