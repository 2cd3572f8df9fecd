import { beforeAll, expect, test, vi } from 'vitest'
import { logger } from '#app/core/logging/logger.ts'
import { db } from '#app/database/handles.ts'
import { insertRows } from '#app/database/insert-rows.ts'
import type { BookMetadata } from '#app/database/schema.ts'
import { openLibrary } from '../../../test/library.ts'
import {
  findCachedAuthorInfo,
  listCreatorServerContexts,
  setCreators,
  updateCreatorInfo,
} from './creators.ts'
import {
  clearMetadataOverride,
  getBookIdentifiers,
  hasMetadataOverride,
  reapplyMetadataOverrides,
  saveMetadataOverride,
  writeBookMetadata,
} from './metadata.ts'
import { setSeries, setTags } from './series-and-tags.ts'

const servers = [
  { uuid: 'abs', provider: 'audiobookshelf_manual' },
  { uuid: 'plex', provider: 'plex_manual' },
  { uuid: 'opds', provider: 'opds_manual' },
] as const
beforeAll(async () => {
  await openLibrary()
  await insertRows(
    db,
    'server',
    servers.map((server) => ({ ...server, baseUrl: 'http://127.0.0.1' })),
  )
})

let count = 0
async function newBook(columns = {}) {
  const uuid = `book-${count++}`
  await db
    .insertInto('book')
    .values({ uuid, title: 'Emma', ...columns })
    .execute()
  return uuid
}
const creditsOf = (bookUuid: string) =>
  db
    .selectFrom('bookToCreator')
    .innerJoin('creator', 'creator.uuid', 'creatorUuid')
    .select(['name', 'role', 'creator.uuid', 'serverUuid'])
    .where('bookUuid', '=', bookUuid)
    .orderBy('role')
    .execute()
const seriesOf = (bookUuid: string) =>
  db
    .selectFrom('bookToSeries')
    .innerJoin('series', 'series.uuid', 'seriesUuid')
    .select(['name', 'position', 'featured'])
    .where('bookUuid', '=', bookUuid)
    .orderBy('featured', 'desc')
    .execute()
const tagsOf = (bookUuid: string) =>
  db
    .selectFrom('bookToTag')
    .innerJoin('tag', 'tag.uuid', 'tagUuid')
    .select(['name', 'tag.serverUuid'])
    .where('bookUuid', '=', bookUuid)
    .orderBy('name')
    .execute()
const columnsOf = (uuid: string) =>
  db
    .selectFrom('book')
    .select(['title', 'subtitle', 'description'])
    .where('uuid', '=', uuid)
    .executeTakeFirstOrThrow()

test('people are those known by their name, and can both write and read a book', async () => {
  await insertRows(db, 'creator', [{ uuid: 'of-server', name: 'Ada', serverUuid: 'abs' }])
  const book = await newBook()
  await setCreators(db, book, ['Ada', ' Ada', ''], 'aut')
  await setCreators(db, book, ['Ada', 'Ben'], 'nrt')
  const credits = await creditsOf(book)
  expect(credits.map(({ name, role }) => `${role} ${name}`).toSorted()).toEqual([
    'aut Ada',
    'nrt Ada',
    'nrt Ben',
  ])
  expect(credits[0]!.uuid).toBe('of-server')
  // Repeated calls don't create more people
  for (const role of ['aut', 'nrt']) await setCreators(db, book, ['Ada'], role)
  expect(await db.selectFrom('creator').select('uuid').where('name', '=', 'Ada').execute()).toHaveLength(2)
  await setCreators(db, book, [], 'nrt')
  expect(await creditsOf(book)).toHaveLength(1)
})

test('series and tags of the device are its own', async () => {
  await insertRows(db, 'tag', [{ uuid: 't', name: 'Classics', serverUuid: 'abs' }])
  const [first, second] = [await newBook(), await newBook()]
  for (const book of [first, second]) {
    await setTags(db, book, ['Classics', 'Essays', 'Essays'])
    await setSeries(db, book, [
      { name: 'Novels', position: 1.5 },
      { name: 'Austen', position: null },
    ])
  }
  expect(await tagsOf(second)).toEqual([
    { name: 'Classics', serverUuid: null },
    { name: 'Essays', serverUuid: null },
  ])
  expect(await seriesOf(second)).toEqual([
    { name: 'Novels', position: 1.5, featured: 'true' },
    { name: 'Austen', position: null, featured: 'false' },
  ])
  expect(await db.selectFrom('series').select('uuid').execute()).toHaveLength(2)
  await setSeries(db, second, [])
  expect(await seriesOf(second)).toEqual([])
})

test('what a reader edits wins over the server until it is undone', async () => {
  const book = await newBook({ serverUuid: 'abs', subtitle: 'A Novel' })
  await setTags(db, book, ['Old'])
  expect(await hasMetadataOverride(['unknown', book])).toBe(false)
  await saveMetadataOverride(
    book,
    { columns: { title: 'Emma, once', subtitle: null }, tags: ['Sea', 'Mine', 'Art'] },
    { columns: { title: 'Emma', subtitle: 'A Novel' }, tags: ['Old'] },
  )
  await saveMetadataOverride(
    book,
    { columns: { title: 'Emma, twice' }, tags: undefined },
    { columns: { title: 'Emma, once' } },
  )
  expect(await hasMetadataOverride(book)).toBe(true)

  // An import that doesn't bring tags finds those of the reader
  await db.transaction().execute((transaction) => reapplyMetadataOverrides(transaction, [book]))
  const baseOf = () => db.selectFrom('bookMetadataOverride').select('base').where('bookUuid', '=', book)
  expect(await baseOf().executeTakeFirst()).toMatchObject({ base: { tags: ['Old'] } })

  const synced = { title: 'EMMA', subtitle: 'Unabridged', description: 'New' }
  await db.transaction().execute(async (transaction) => {
    await transaction.updateTable('book').set(synced).where('uuid', '=', book).execute()
    await setTags(transaction, book, ['Server'])
    await setCreators(transaction, book, ['Jane'], 'aut')
    await reapplyMetadataOverrides(transaction, [book, 'unknown'])
  })
  expect(await columnsOf(book)).toEqual({ title: 'Emma, twice', subtitle: null, description: 'New' })
  expect((await tagsOf(book)).map(({ name }) => name).toSorted()).toEqual(['Art', 'Mine', 'Sea'])
  expect(await creditsOf(book)).toMatchObject([{ name: 'Jane' }])

  await clearMetadataOverride(book)
  expect(await columnsOf(book)).toEqual(synced)
  expect(await tagsOf(book)).toMatchObject([{ name: 'Server' }])
  expect(await hasMetadataOverride(book)).toBe(false)
})

/** One for each field that isn't a list, or this doesn't compile. */
const edits: Required<Omit<BookMetadata, 'authors' | 'narrators' | 'series' | 'tags'>> = {
  title: 'Emma, mine',
  subtitle: 'mine',
  description: 'mine',
  language: 'la',
  publicationDate: '1815-12-23',
  isbn13: '9780306406157',
  asin: 'B000000000',
}
test('an edit of each field survives the next sync, and can be undone after it', async () => {
  const read = (uuid: string) =>
    db
      .selectFrom('book')
      .select(Object.keys(edits) as (keyof typeof edits)[])
      .where('uuid', '=', uuid)
      .executeTakeFirst()
  const book = await newBook({ serverUuid: 'abs' })
  await saveMetadataOverride(book, { columns: edits as never }, { columns: (await read(book)) as never })
  const synced = Object.fromEntries(Object.keys(edits).map((field) => [field, `${field} of the server`]))
  // If this fails for a new field: the triggers of book_metadata_override need a migration that adds its column
  await db.updateTable('book').set(synced).where('uuid', '=', book).execute()
  expect(await read(book)).toEqual(edits)
  await clearMetadataOverride(book)
  expect(await read(book)).toEqual(synced)
})

test('an edit that fails changes nothing, and one of a deleted book is skipped', async () => {
  const book = await newBook()
  const edit = { columns: { title: null as unknown as string } }
  await expect(saveMetadataOverride(book, edit, { columns: {} })).rejects.toThrow('NOT NULL')
  expect(await hasMetadataOverride(book)).toBe(false)
  await writeBookMetadata(db, book, { columns: { title: undefined } })
  expect(await columnsOf(book)).toMatchObject({ title: 'Emma' })
  const warn = vi.spyOn(logger, 'warn')
  await writeBookMetadata(db, 'deleted', { columns: { title: 'x' }, authors: ['Ada'] })
  expect(warn).toHaveBeenCalledWith('[db] writeBookMetadata: skipped, the book row is gone')
  const identifiers = await getBookIdentifiers([await newBook({ isbn13: '9780306406157' }), 'deleted'])
  expect([...identifiers.values()]).toEqual([{ isbn13: '9780306406157', asin: null }])
})

test('what is known of an author is found under the same name, and where more can be asked', async () => {
  await insertRows(db, 'creator', [
    { uuid: 'asked', name: 'Jane Doe', bio: 'own' },
    { uuid: 'empty', name: 'Jane Doe', serverUuid: 'abs', imageUrl: '', bio: '' },
    { uuid: 'half', name: 'JANE DOE', serverUuid: 'plex', imageUrl: 'half' },
  ])
  expect(await findCachedAuthorInfo('asked', ' jane doe ')).toEqual({ imageUrl: 'half', bio: null })
  await insertRows(db, 'creator', [
    { uuid: 'whole', name: 'jane doe', serverUuid: 'opds', imageUrl: 'a', bio: 'b' },
  ])
  expect(await findCachedAuthorInfo('asked', 'Jane Doe')).toEqual({ imageUrl: 'a', bio: 'b' })
  await updateCreatorInfo('whole', { imageUrl: null })
  await updateCreatorInfo('whole', {})
  expect(await findCachedAuthorInfo('half', 'Jane Doe')).toEqual({ imageUrl: null, bio: 'own' })
  expect(await findCachedAuthorInfo('asked', 'Nobody')).toBeNull()

  for (const [serverUuid, key] of [
    ['abs', '1'],
    ['abs', '2'],
    ['opds', '3'],
    ['plex', null],
  ]) {
    const book = await newBook({ serverUuid, serverBookUuid: key, opdsEntryId: 'entry' })
    await insertRows(db, 'bookToCreator', [{ uuid: book, bookUuid: book, creatorUuid: 'asked', role: 'aut' }])
  }
  expect(await listCreatorServerContexts('asked')).toEqual([
    { serverUuid: 'plex', provider: 'plex_manual', serverBookKey: 'entry' },
    { serverUuid: 'abs', provider: 'audiobookshelf_manual', serverBookKey: '2' },
  ])
})
