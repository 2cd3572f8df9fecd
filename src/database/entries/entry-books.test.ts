/*
 * Runs against a real library database and checks how linked copies of a book affect each other:
 * names, missing values, titles, progress and servers. The servers are added once, while the books
 * are cleared and linking is switched on before each test. A test adds books whose keys serve as
 * their uuids, joins them with `linkBooks`, where the first one named gives the entry its uuid,
 * and reads them back. `getEntryBook` fills gaps from the copies and `getBook` doesn't, so several
 * tests compare the two, often again with linking off.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { bookQuery, getBookRow } from '#app/database/books/book-query.ts'
import { db } from '#app/database/handles.ts'
import { insertRows } from '#app/database/insert-rows.ts'
import { entryMemberUuidsOf, listSourceServersForBooks } from '#app/database/links/entry-members.ts'
import { setLinkingMode } from '#app/database/links/linking-mode.ts'
import { upsertPositionSeeds } from '#app/database/positions/position-seeds.ts'
import { getDownloadedOrDownloadingBooks } from '#app/database/storage/download-rows.ts'
import { openLibrary } from '../../../test/library.ts'
import { addBooks, addServer, linkBooks } from '../../../test/small-library.ts'
import { getAuthorSummaries } from './counts.ts'
import { getBook, getEntryBook } from './entry-books.ts'
import { getLibraryBookIndex } from './library-index.ts'

beforeAll(async () => {
  await openLibrary()
  await addServer('on', 'opds_manual', { preferredFormats: 'audiobook' })
  await addServer('off', 'plex_manual', { enabled: 'false' })
  await addServer('patreon', 'patreon_manual')
})
// Servers aren't among these tables, so those from `beforeAll` stay. The linking mode outlives a
// test, and some tests end with it off, so it has to be set again here.
beforeEach(async () => {
  for (const table of ['position', 'bookToStatus', 'bookGroup', 'book', 'creator', 'series', 'tag'] as const)
    await db.deleteFrom(table).execute()
  setLinkingMode(true)
})
const names = (rows: { name: string }[]) => rows.map(({ name }) => name)
const pages = (numberOfPages: number) => JSON.stringify({ metadata: { numberOfPages } })

// Word order, commas, case, accents and the spacing of initials don't make a new name: "Díaz,
// José" falls together with "Jose Diaz". The spelling of the copy that was asked for is kept.
test('a name that two copies write differently is shown once, in every script', async () => {
  await addBooks({
    book: { authors: ['Лев Толстой', 'Ilgaz Çelik', 'Jose Diaz', 'J. R. Lee'], tags: ['Фантастика'] },
    copy: { authors: ['Толстой Лев', 'ILGAZ ÇELİK', 'Díaz, José', 'Lee, J.R.'], tags: ['фантастика'] },
  })
  await linkBooks('book', 'copy')
  const { authors, tags } = (await getEntryBook('book'))!
  expect([names(authors), names(tags)]).toEqual([
    ['Ilgaz Çelik', 'J. R. Lee', 'Jose Diaz', 'Лев Толстой'],
    ['Фантастика'],
  ])
})

test('a linked audiobook without an author is by that of the other copy', async () => {
  await addBooks({
    book: { authors: ['Virginia Woolf'] },
    file: { authors: ['Unknown Author'] },
    other: { authors: ['Unknown Author'] },
  })
  await linkBooks('file', 'book')
  expect(names((await getEntryBook('file'))!.authors)).toEqual(['Virginia Woolf'])
  // The entry `file` counts for Virginia Woolf through its copy `book`, and once only. The one
  // book left for "Unknown Author" is `other`, which has no copy to take a name from.
  expect((await getAuthorSummaries()).map(({ name, bookCount }) => [name, bookCount])).toEqual([
    ['Unknown Author', 1],
    ['Virginia Woolf', 1],
  ])
  const byAuthor = await getLibraryBookIndex({ sortBy: 'author' })
  // The letter is that of the name as written, so the linked entry is under V for Virginia.
  expect(byAuthor.map(({ letter }) => letter)).toEqual(['U', 'V'])
})

test('a book takes what it lacks from its copies', async () => {
  await addBooks({
    book: { subtitle: '   ', authors: ['Ann  Lee'], tags: ['Sea'], ebook: 'NONE', rating: 3 },
    // Older than the next, but not from a preferred source
    device: { language: 'de', createdAt: '2020-01-01', authors: ['ann lee', 'Bo'], narrators: ['Wren'] },
    remote: { on: 'on', language: 'en', rating: 5, series: { Salt: 1, Iron: 2 }, ebook: 'NONE' },
    far: { on: 'off', description: 'Only here', tags: ['Storm'], subtitle: 'Gone' },
    alone: { subtitle: '   ' },
  })
  await linkBooks('book', 'device', 'remote', 'far')
  await db
    .updateTable('ebook')
    .set({ manifest: pages(320) })
    .where('bookUuid', '=', 'remote')
    .execute()

  const filled = (await getEntryBook('book'))!
  // The blank subtitle counts as missing, but the only other one, "Gone", is on the disabled
  // server, as is the description. The language comes from `remote` although `device` is older.
  // The book's own rating of 3 stays despite the 5 of `remote`, and the 320 pages come from the
  // manifest of `remote`.
  expect(filled).toMatchObject({
    subtitle: '',
    description: null,
    language: 'en',
    rating: 3,
    entryPageCount: 320,
  })
  // "ann lee" is the same person as "Ann  Lee", so `device` adds only Bo.
  expect(names(filled.authors)).toEqual(['Ann  Lee', 'Bo'])
  expect(names(filled.narrators)).toEqual(['Wren'])
  expect(names(filled.tags)).toEqual(['Sea'])
  expect(names(filled.series).toSorted()).toEqual(['Iron', 'Salt'])
  expect(filled.sources.map(({ bookUuid }) => bookUuid).toSorted()).toEqual(['book', 'device', 'remote'])
  expect(filled.sources.find(({ bookUuid }) => bookUuid === 'remote')).toMatchObject({
    provider: 'opds_manual',
    serverPreferredFormats: 'audiobook',
    ebookDownloadStatus: 'NONE',
    audiobookDownloadStatus: null,
  })
  // Without copies there is nothing to fill, and the blank subtitle is returned as it is stored.
  expect((await getEntryBook('alone'))!.subtitle).toBe('   ')

  // Only its own values, without those of other copies, with linking on or off
  const own = (await getBook('book'))!
  expect(own).toMatchObject({ subtitle: '   ', language: null, series: [], authors: [{ name: 'Ann  Lee' }] })
  expect(own.sources).toHaveLength(3)
  setLinkingMode(false)
  const { entryPageCount, entryUuid, ...unlinked } = (await getEntryBook('book'))!
  // `own` was read while linking was on, so its sources are cut down to the book itself before the
  // comparison. Apart from the two fields taken out here, both functions must then return the
  // same.
  expect([entryPageCount, entryUuid]).toEqual([null, 'book'])
  expect(unlinked).toEqual({ ...own, sources: own.sources.filter(({ bookUuid }) => bookUuid === 'book') })
  // A book of a disabled server can still be read by its uuid, but it isn't listed even among its
  // own sources.
  expect((await getBook('far'))!.sources).toEqual([])
  expect(await getBook('none')).toBeNull()
})

test('every copy of a book goes by one name', async () => {
  await addBooks({
    text: { title: 'Salt &amp; Iron', ebook: 'NONE' },
    audio: { title: 'Salt and Iron (Unabridged)', audiobook: 'DOWNLOADED' },
    untagged: { title: ' [Unknown]', readaloud: 'NONE' },
    file: { title: 'Tide', ebook: 'NONE' },
  })
  await linkBooks('text', 'audio')
  await linkBooks('untagged', 'file')
  const shown = async (uuid: string) => {
    const { entryUuid, title } = (await getEntryBook(uuid))!
    return [entryUuid, title]
  }
  expect(await shown('audio')).toEqual(['text', 'Salt & Iron'])
  expect(await shown('text')).toEqual(['text', 'Salt & Iron'])
  // "[Unknown]" doesn't count as a title, so the name comes from the other copy, while the entry
  // keeps the uuid of `untagged`.
  expect(await shown('file')).toEqual(['untagged', 'Tide'])
  expect(await shown('untagged')).toEqual(['untagged', 'Tide'])
  expect((await getDownloadedOrDownloadingBooks()).map(({ title }) => title)).toEqual(['Salt & Iron'])
  // To edit a copy is to edit its own title
  expect((await getBook('audio'))!.title).toBe('Salt and Iron (Unabridged)')
  setLinkingMode(false)
  expect(await shown('audio')).toEqual(['audio', 'Salt and Iron (Unabridged)'])
})

test('an entry is as far as any of its copies', async () => {
  await addBooks({
    a: { status: 'Reading', progress: 0.2, readAt: 5 },
    b: { status: 'Completed', progress: 0.9, readAt: 3 },
    c: { progress: 0.004, readAt: 9 },
  })
  await linkBooks('a', 'b', 'c')
  // Leaves `c` with the newest time, 9, but as a place where the user hasn't stayed.
  await db.updateTable('position').set({ settledAt: null }).where('bookUuid', '=', 'c').execute()
  const read = (await getBookRow('c'))!
  // Status and place are chosen separately: "Completed" comes from `b`, though `a` was read later.
  // The place is that of `a`, whose 5 is the latest settled time, while `position` remains that of
  // `c` itself.
  expect(read.status).toMatchObject({ name: 'Completed', dirty: 'false' })
  expect(read.position).toMatchObject({ timestamp: 9 })
  expect(read.entryPosition).toMatchObject({
    bookUuid: 'a',
    timestamp: 5,
    locator: { locations: { totalProgression: 0.2 } },
  })
  // A position counts once the user has stayed there
  await db.updateTable('position').set({ settledAt: 10 }).where('bookUuid', '=', 'c').execute()
  // The time of the entry is now the 10 of `settledAt`, not the 9 at which `c` was read.
  expect((await getBookRow('a'))!.entryPosition).toMatchObject({ bookUuid: 'c', timestamp: 10 })
})

test('an entry is as far as the copy that was read, not as the one to which that place was carried', async () => {
  const entryIsAt = async () => (await getBookRow('audio'))!.entryPosition?.bookUuid
  // As another device sent them
  await addBooks({ audio: { progress: 0.55, readAt: 1001 }, text: { progress: 0.4, readAt: 1000 } })
  await linkBooks('text', 'audio')
  // `audio` is ahead by just 1, which isn't enough to make it the copy that was read.
  expect(await entryIsAt()).toBe('text')
  await db.updateTable('position').set({ timestamp: 1000, settledAt: 1000 }).execute()
  const locator = { href: '', type: '', locations: {} }
  // With equal times, the seed records that the place in `audio` was derived from `text`, so
  // `text` must still win.
  await upsertPositionSeeds([
    { bookUuid: 'audio', locator, settledAt: 1000, fromBookUuid: 'text', confidence: 'approximate' },
  ])
  expect(await entryIsAt()).toBe('text')
  await db
    .updateTable('position')
    .set({ timestamp: 2000, settledAt: 2000 })
    .where('bookUuid', '=', 'audio')
    .execute()
  // At 2000, `audio` has moved on since the seed of 1000, so its place is its own again.
  expect(await entryIsAt()).toBe('audio')
})

test('a serial knows its chapters, a free campaign that it is hidden', async () => {
  const toc = ['Text/ch1.xhtml', 'Text/ch2.xhtml', 'Text/ch3.xhtml#top'].map((href) => ({ href }))
  // The leading slash and the fragment differ from those in the table of contents, yet this must
  // match its third entry, which is `current: 2` when counted from zero.
  const place = { href: '/Text/ch3.xhtml#p12', type: '', locations: {} }
  await addBooks({
    serial: { on: 'patreon', patreonPostId: 'campaign:5', ebook: 'DOWNLOADED', progress: 0.1 },
    broken: { on: 'patreon', ebook: 'DOWNLOADED' },
  })
  await db
    .updateTable('ebook')
    .set({ manifest: JSON.stringify({ toc }) })
    .where('bookUuid', '=', 'serial')
    .execute()
  // Cut off on purpose: a manifest that isn't valid JSON must give null chapters and not make the
  // whole read fail.
  await db.updateTable('ebook').set({ manifest: '{"toc":' }).where('bookUuid', '=', 'broken').execute()
  await db
    .updateTable('position')
    .set({ locator: JSON.stringify(place), settledLocator: null })
    .execute()
  // The campaign is found by the part of `patreonPostId` after "campaign:", and `paid: 0` makes it
  // a free one.
  await insertRows(db, 'patreonMembership', [
    { serverUuid: 'patreon', campaignId: '5', paid: 0, updatedAt: 1 },
  ])
  expect(await getBookRow('serial')).toMatchObject({
    serialChapters: { total: 3, current: 2 },
    hiddenFreePatreon: 1,
    isRoyalRoad: 0,
  })
  expect((await getBookRow('broken'))!.serialChapters).toBeNull()

  await insertRows(db, 'royalRoadFiction', [
    {
      fictionId: '1',
      title: 'Serial',
      bookUuid: 'serial',
      chapters: '[1,2,3,4]',
      tocLoadedAt: 1,
      addedAt: 1,
    },
  ])
  // The four chapters of the fiction's own list take precedence over the three in the manifest.
  expect(await getBookRow('serial')).toMatchObject({ serialChapters: { total: 4 }, isRoyalRoad: 1 })
})

test('the reader of a statement is named in letters', () => {
  // The name becomes part of the statement's text, inside a comment at its end, so other
  // characters are refused.
  expect(() => bookQuery({ reader: 'get-books' })).toThrow('bad reader get-books')
  expect(bookQuery({ reader: 'getBooks' }).compile().sql).toMatch(/\/\* reader:getBooks \*\/$/)
})

test('the servers behind books are those of all their copies', async () => {
  await addBooks({ a: {}, b: { on: 'off' }, c: { on: 'on' } })
  await linkBooks('a', 'b')
  // `a` has no server, so the row comes from `b`. Disabled servers are included, and that of `c`
  // is absent because `c` is neither asked for nor linked.
  expect(await listSourceServersForBooks(['a', 'b'])).toEqual([
    { serverUuid: 'off', provider: 'plex_manual', enabled: 'false' },
  ])
  expect(await listSourceServersForBooks([])).toEqual([])
  // The uuid that was asked for comes first, even though `a` is the primary copy. An unknown uuid
  // is returned as its own only member.
  expect(await entryMemberUuidsOf('b')).toEqual(['b', 'a'])
  expect(await entryMemberUuidsOf('none')).toEqual(['none'])
  setLinkingMode(false)
  expect(await listSourceServersForBooks(['a'])).toEqual([])
  expect(await entryMemberUuidsOf('b')).toEqual(['b'])
})
