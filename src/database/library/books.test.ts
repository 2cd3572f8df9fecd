import { beforeAll, beforeEach, expect, test } from 'vitest'
import { getBookStorageInfo } from '#app/core/storage-layout.ts'
import { openLibrary } from '../../../test/library.ts'
import { db } from '../handles.ts'
import { insertRows } from '../insert-rows.ts'
import {
  deleteBook,
  deleteBooks,
  deleteBooksByServerBookUuid,
  deleteBooksFromServer,
  markRemovedFromServer,
  partitionDownloadedBooks,
} from './book-removal.ts'
import { createBook, setBookAuthorsByNames, updateBook } from './books.ts'
import { restoreOrphanLinks, snapshotKeyedLinks } from './orphan-links.ts'
import { getStatusByName } from './statuses.ts'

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

  // its ebook's uuid is taken
  await expect(createBook({ uuid: 'again', title: 'Emma' }, relations)).rejects.toThrow(/UNIQUE/)
  expect(await db.selectFrom('book').select('uuid').execute()).toEqual([{ uuid: 'emma' }])

  // a second book of the series joins it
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
  await setAuthors('b', [])
  await setAuthors('gone', ['A'])
  expect(await db.selectFrom('bookToCreator').selectAll().execute()).toEqual([])
})

const book = (uuid: string, serverUuid: string | null, opdsEntryId = uuid) => ({
  uuid,
  title: uuid,
  serverUuid,
  opdsEntryId,
})
const at = (totalProgression: number, timestamp = 5) => ({
  uuid: crypto.randomUUID(),
  locator: JSON.stringify({ href: 'x', locations: { totalProgression } }),
  timestamp,
})
const downloaded = () => ({ uuid: crypto.randomUUID(), downloadStatus: 'DOWNLOADED' as const })
const progressOf = async (bookUuid: string) => {
  const row = await db
    .selectFrom('position')
    .select('locator')
    .where('bookUuid', '=', bookUuid)
    .executeTakeFirst()
  return row?.locator.locations?.totalProgression
}

test('whoever gets a book again goes on where they were', async () => {
  await createBook(book('read', 'server', '1'), { position: at(0.4) })
  await createBook(book('opened', 'server', '2'), { position: at(0.001) })
  await createBook(book('here', 'server', '3'), { position: at(0.6), ebook: downloaded() })
  await createBook(book('elsewhere', null, '1'))

  expect(await deleteBooksFromServer('server')).toEqual(['here'])
  await db.deleteFrom('server').execute()
  expect(await db.selectFrom('book').select(['uuid', 'serverUuid']).orderBy('uuid').execute()).toEqual([
    { uuid: 'elsewhere', serverUuid: null },
    { uuid: 'here', serverUuid: null },
  ])
  expect(await progressOf('here')).toBe(0.6)
  // read on, and deleted only then
  await db.updateTable('position').set(at(0.7, 6)).execute()
  await deleteBook('here')

  await addServer('the same again')
  for (const id of ['1', '2', '3'])
    await createBook(book(`new ${id}`, 'the same again', id), { position: at(0) })
  expect(await Promise.all(['new 1', 'new 2', 'new 3'].map(progressOf))).toEqual([0.4, 0, 0.7])
  expect(await db.selectFrom('positionSeed').selectAll().execute()).toEqual([])
})

test('downloaded books outlive what their server says', async () => {
  for (const uuid of ['a', 'b', 'c', 'd'])
    await createBook(book(uuid, 'server'), {
      creators: [{ uuid: `by ${uuid}`, name: uuid }],
      audiobook: uuid < 'c' ? downloaded() : { uuid, downloadStatus: 'QUEUED' },
      position: at(0.5),
    })
  await updateBook('d', { serverBookUuid: 'there' })
  await db.updateTable('creator').set({ serverUuid: 'server' }).execute()

  expect(await partitionDownloadedBooks(['d', 'b', 'c', 'a'])).toEqual({
    downloaded: ['b', 'a'],
    rest: ['d', 'c'],
  })
  expect(await partitionDownloadedBooks([])).toEqual({ downloaded: [], rest: [] })
  await markRemovedFromServer([], 'Home')
  await markRemovedFromServer(['a'], 'Home')
  await deleteBooksByServerBookUuid('server', ['there', 'unknown'])
  await deleteBooks(['c'])
  expect(
    await db
      .selectFrom('book')
      .select(['uuid', 'serverUuid', 'removedFromServerName', 'removedFromServerAt'])
      .orderBy('uuid')
      .execute(),
  ).toEqual([
    {
      uuid: 'a',
      serverUuid: null,
      removedFromServerName: 'Home',
      removedFromServerAt: expect.stringMatching(/Z$/),
    },
    { uuid: 'b', serverUuid: 'server', removedFromServerName: null, removedFromServerAt: null },
  ])

  await deleteBooksFromServer('server')
  await db.deleteFrom('server').execute()
  expect([await creditsOf('a'), await creditsOf('b')]).toMatchObject([[{ name: 'a' }], [{ name: 'b' }]])
})

test('links wait for books that are gone, while other writes keep their checks', async () => {
  await createBook(book('a', 'server'))
  await createBook(book('b', 'server'))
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
