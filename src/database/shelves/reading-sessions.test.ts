import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { createBooks } from '#app/database/books/books.ts'
import { db } from '#app/database/handles.ts'
import { insertRows } from '#app/database/insert-rows.ts'
import { setLinkingMode } from '#app/database/links/linking-mode.ts'
import { openLibrary } from '../../../test/library.ts'
import {
  extendReadingSession,
  getSessionAuthors,
  listReadingSessionsForBook,
  listReadingSessionsSince,
  startReadingSession,
} from './reading-sessions.ts'

beforeAll(async () => {
  await openLibrary()
  const by = (...names: string[]) => names.map((name) => ({ uuid: name, name }))
  await createBooks(db, [
    { book: { uuid: 'a', title: 'A' }, creators: by('Ann', 'Bob') },
    { book: { uuid: 'copy', title: 'A' }, creators: by('Ann') },
    { book: { uuid: 'b', title: 'B' }, creators: [...by('Bob'), { uuid: 'v', name: 'Voice', role: 'nrt' }] },
  ])
  await db.insertInto('bookGroup').values({ uuid: 'group' }).execute()
  await insertRows(
    db,
    'bookLink',
    ['a', 'copy'].map((uuid) => ({ uuid, bookUuid: uuid, groupUuid: 'group', origin: 'auto' })),
  )
  for (const [bookUuid, startedAt, seconds] of [
    ['a', 100, 50],
    ['copy', 200, 20],
    ['b', 300, 10],
    ['b', 400, 5],
    ['deleted', 500, 30],
  ] as const)
    await extendReadingSession(
      await startReadingSession(bookUuid, 'ebook', startedAt),
      startedAt + 1,
      seconds,
    )
})

test('a book’s sessions are those of all its copies, and a look inside is none', async () => {
  const starts = (sessions: { startedAt: number }[]) => sessions.map(({ startedAt }) => startedAt)
  expect(starts(await listReadingSessionsForBook('a'))).toEqual([200, 100])
  expect(starts(await listReadingSessionsForBook('deleted'))).toEqual([500])
  expect(starts(await listReadingSessionsSince(200))).toEqual([200, 300, 500])
})

test('authors go by how long and by how lately they were read', async () => {
  const { mostRead, recent } = await getSessionAuthors(5)
  expect(mostRead).toEqual([
    { uuid: 'Ann', name: 'Ann', seconds: 70, lastAt: 201 },
    { uuid: 'Bob', name: 'Bob', seconds: 60, lastAt: 301 },
  ])
  expect(recent.map(({ name }) => name)).toEqual(['Bob', 'Ann'])
  expect((await getSessionAuthors(1)).mostRead).toHaveLength(1)

  // Then the copy is by both authors, too
  setLinkingMode(true)
  onTestFinished(() => setLinkingMode(false))
  expect((await getSessionAuthors(1)).mostRead).toMatchObject([{ name: 'Bob', seconds: 80 }])
})
