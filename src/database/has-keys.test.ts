import { beforeAll, expect, test } from 'vitest'
import { openLibrary } from '../../test/library.ts'
import { db } from './handles.ts'
import { readRow } from './read-row.ts'
import { updateRows } from './update-rows.ts'

beforeAll(openLibrary)

test('a key without a value finds no row', async () => {
  const books = [
    { uuid: 'emma', title: 'Emma' },
    { uuid: 'persuasion', title: 'Persuasion' },
  ]
  await db.insertInto('book').values(books).execute()
  for (const uuid of [undefined, null as never]) {
    expect(await readRow('book', { uuid }, 'title')).toBeUndefined()
    expect(await readRow('book', { title: 'Emma', serverUuid: uuid }, 'title')).toBeUndefined()
    await updateRows(db, 'book', { uuid }, { title: 'Changed' })
  }
  await updateRows(db, 'book', { uuid: 'emma', title: 'Emma' }, { title: 'Emma Woodhouse' })
  expect(await db.selectFrom('book').select('title').orderBy('uuid').execute()).toEqual([
    { title: 'Emma Woodhouse' },
    { title: 'Persuasion' },
  ])
})
