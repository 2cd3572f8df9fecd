import { beforeAll, beforeEach, expect, test } from 'vitest'
import { getBookStorageInfo } from '#app/core/files/storage-layout.ts'
import { db } from '#app/database/handles.ts'
import { insertRows } from '#app/database/insert-rows.ts'
import { restoreOrphanLinks, snapshotKeyedLinks } from '#app/database/links/orphan-links.ts'
import { getStatusByName, upsertBookStatus } from '#app/database/shelves/statuses.ts'
import { openLibrary } from '../../../test/library.ts'
import { deleteBooks } from './book-removal.ts'
import { createBook, setBookAuthorsByNames } from './books.ts'

beforeAll(openLibrary)
beforeEach(async () => {
  for (const table of ['position', 'positionSeed', 'book', 'creator', 'series', 'tag', 'server'] as const)
    await db.deleteFrom(table).execute()
  await addServer('server')
})

const addServer = (uuid: string) =>
  insertRows(db, 'server', [
    { uuid, name: 'Home', baseUrl: 'http://home', provider: 'audiobookshelf_manual' },
  ])
const creditsOf = (bookUuid: string) =>
  db
    .selectFrom('bookToCreator')
    .innerJoin('creator', 'creator.uuid', 'bookToCreator.creatorUuid')
    .select(['name', 'role', 'creator.serverUuid'])
    .where('bookUuid', '=', bookUuid)
    .orderBy('name')
    .execute()

test('a book is created with all that belongs to it, or not at all', async () => {
  await insertRows(db, 'creator', [{ uuid: 'jane', name: 'Jane Austen', serverUuid: 'server' }])
  const status = (await getStatusByName('Reading')).uuid
  const relations = {
    status,
    ebook: { uuid: 'e', sourceUrl: 'http://home/emma.epub' },
    creators: [
      { uuid: 'c1', name: 'Jane Austen' },
      { uuid: 'c2', name: 'Juliet', role: 'nrt' },
      { uuid: 'c3', name: 'Juliet', role: 'aut' },
    ],
    series: [
      { uuid: 's1', name: 'Highbury', position: 1.5 },
      { uuid: 's2', name: 'Classics' },
    ],
    tags: [{ uuid: 't1', name: 'Romance' }],
    position: { uuid: 'p', locator: '{"href":"one.xhtml"}', timestamp: 1 },
  }
  const emma = await createBook({ uuid: 'emma', title: 'Emma', serverUuid: 'server' }, relations)
  expect(emma).toMatchObject({
    title: 'Emma',
    status: { name: 'Reading', dirty: 'false' },
    ebook: { downloadStatus: 'NONE' },
    audiobook: null,
    series: [
      { name: 'Highbury', position: 1.5, featured: 'true' },
      { name: 'Classics', position: null, featured: 'false' },
    ],
    tags: [{ name: 'Romance' }],
    position: { locator: { href: 'one.xhtml' } },
    sources: [{ bookUuid: 'emma' }],
  })
  expect(await creditsOf('emma')).toEqual([
    { name: 'Jane Austen', role: 'aut', serverUuid: 'server' },
    { name: 'Juliet', role: 'nrt', serverUuid: null },
  ])
  expect(getBookStorageInfo('emma').dir).toBe('Books/Home[server]/Emma[emma]')

  // The uuid of its ebook is already used
  await expect(createBook({ uuid: 'again', title: 'Emma' }, relations)).rejects.toThrow(/UNIQUE/)
  expect(await db.selectFrom('book').select('uuid').execute()).toEqual([{ uuid: 'emma' }])

  // A second book joins the series
  const { ebook: _, position: __, ...shared } = relations
  expect(
    await db.transaction().execute((own) => createBook({ uuid: 'two', title: 'Two' }, shared, own)),
  ).toBeNull()
  expect(await db.selectFrom('series').select('name').orderBy('name').execute()).toEqual([
    { name: 'Classics' },
    { name: 'Highbury' },
  ])
})

test('what a source says of the authors is written only while the book is there', async () => {
  await createBook({ uuid: 'b', title: 'B' }, { creators: [{ uuid: 'c', name: 'Old' }] })
  const setAuthors = (bookUuid: string, names: string[]) =>
    db.transaction().execute((transaction) => setBookAuthorsByNames(bookUuid, names, transaction))
  await setAuthors('b', [' A', 'A', ''])
  expect(await creditsOf('b')).toEqual([{ name: 'A', role: 'aut', serverUuid: null }])
  await setAuthors('b', ['Émile'.normalize('NFD')])
  expect(await creditsOf('b')).toMatchObject([{ name: 'Émile'.normalize('NFC') }])
  await setAuthors('b', [])
  await setAuthors('gone', ['A'])
  expect(await db.selectFrom('bookToCreator').selectAll().execute()).toEqual([])
})

test('a book that comes back has the status that its reader chose last', async () => {
  const [unread, completed] = await Promise.all([getStatusByName('Unread'), getStatusByName('Completed')])
  await createBook({ uuid: 'b', title: 'B' }, { status: unread.uuid })
  await upsertBookStatus('b', completed.uuid)
  await deleteBooks(['b'])
  expect(await createBook({ uuid: 'b', title: 'B' }, { status: unread.uuid })).toMatchObject({
    status: { name: 'Completed', dirty: 'true' },
  })
})

test('links wait for books that are gone, while other writes keep their checks', async () => {
  await createBook({ uuid: 'a', title: 'A' })
  await createBook({ uuid: 'b', title: 'B' })
  await db.insertInto('bookGroup').values({ uuid: 'group' }).execute()
  await insertRows(db, 'bookLink', [
    {
      uuid: 'a',
      bookUuid: 'a',
      groupUuid: 'group',
      origin: 'auto',
      bookKey: 'key',
      preferredFormats: 'ebook',
    },
    { uuid: 'b', bookUuid: 'b', groupUuid: 'group', origin: 'auto' },
  ])
  const links = await snapshotKeyedLinks(['a', 'b'])
  await deleteBooks(['a', 'b'])
  const orphan = { uuid: 'x', bookUuid: 'nowhere', groupUuid: 'group', origin: 'auto' as const }
  const [restored, checked] = await Promise.allSettled([
    restoreOrphanLinks(links),
    insertRows(db, 'bookLink', [orphan]),
  ])
  expect(restored).toEqual({ status: 'fulfilled', value: 1 })
  expect(checked.status).toBe('rejected')
  expect(await restoreOrphanLinks(links)).toBe(1)
  expect(await db.selectFrom('bookLink').selectAll().execute()).toEqual(links)
  await expect(insertRows(db, 'bookLink', [orphan])).rejects.toThrow(/FOREIGN KEY/)
})
