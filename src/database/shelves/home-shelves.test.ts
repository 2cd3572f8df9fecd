import { beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import type { LibraryEntry } from '#app/database/entries/library-entries.ts'
import { setPodcastsMode } from '#app/database/entries/podcasts-mode.ts'
import { db } from '#app/database/handles.ts'
import { insertRows } from '#app/database/insert-rows.ts'
import { setLinkingMode } from '#app/database/links/linking-mode.ts'
import { updateServer } from '#app/database/servers/servers.ts'
import { openLibrary } from '../../../test/library.ts'
import { addBooks, addServer, linkBooks } from '../../../test/small-library.ts'
import { getHomeShelfSources, getHomeShelfUuids, getWelcomeSignalCounts } from './home-shelves.ts'
import { getAllListShelves, getHomeListShelves } from './list-shelves.ts'
import { addBookToList, createList, reorderBooksInList, updateList } from './reading-lists.ts'
import { getTouchedSeriesPlaces } from './series-places.ts'
import { getSourceShelves } from './source-shelves.ts'

beforeAll(async () => {
  await openLibrary()
  await addServer('on', 'opds_manual')
  await addServer('patreon', 'patreon_manual')
  await addServer('orbit', 'bookorbit_manual')
})
beforeEach(async () => {
  for (const table of ['position', 'bookToStatus', 'bookGroup', 'book', 'creator', 'series', 'tag'] as const)
    await db.deleteFrom(table).execute()
  setLinkingMode(true)
  setPodcastsMode(true)
})
const uuids = (books: LibraryEntry[]) => books.map(({ uuid }) => uuid).join(' ')
const day = 86_400_000

test('the home tab has what was read, added and published lately', async () => {
  await addBooks({
    old: { status: 'Completed', progress: 1, readAt: 3, series: { 'The Salt': 1 }, createdAt: '2020-01-01' },
    next: { series: { 'Salt Series': 2 }, ebook: 'DOWNLOADED' },
    reading: { on: 'on', progress: 0.4, readAt: 5 },
    readingCopy: { ebook: 'DOWNLOADED', progress: 0.5, readAt: 9, series: { Iron: 1 } },
    begun: { progress: 0.2, readAt: 8 },
    over: { status: 'Completed', series: { Done: 1 } },
    apart: { series: { Other: 1 } },
    serial: { on: 'patreon', ebook: 'DOWNLOADED', progress: 0.5, readAt: 20 },
    newSerial: { on: 'patreon', ebook: 'NONE' },
    show: {},
    quiet: {},
  })
  await linkBooks('reading', 'readingCopy')
  const show = { source: 'rss', addedAt: 1, updatedAt: 1 }
  await insertRows(db, 'podcast', [
    { ...show, bookUuid: 'show', latestNewAt: Date.now() - 13 * day, latestPublishedAt: 2 },
    { ...show, bookUuid: 'quiet', latestNewAt: Date.now() - 14 * day, latestPublishedAt: 3 },
  ])

  const home = await getHomeShelfSources()
  expect(uuids(home.onDevice)).toBe('next reading')
  expect(uuids(home.currentlyReading)).toBe('reading begun')
  expect(uuids(home.completed)).toBe('over old')
  expect(uuids(home.recentlyAdded)).toBe('next reading begun over apart old')
  // Each book of a series that was started or finished, however its name is written
  const places = await getTouchedSeriesPlaces()
  expect(places.map(({ uuid, bookUuid, progress }) => `${uuid} ${bookUuid} ${progress}`).toSorted()).toEqual([
    'next next 0',
    'old old 1',
    'over over 0',
    'reading readingCopy 0.5',
  ])
  expect(uuids(home.serials)).toBe('serial newSerial')
  expect(uuids(home.podcasts)).toBe('quiet show')
  expect(uuids(home.newEpisodes)).toBe('show')
  expect(home.onDevice[0]).toBe(home.recentlyAdded[0])

  const short = await getHomeShelfSources(1)
  expect([short.recentlyAdded, short.completed].map(uuids)).toEqual(['next', 'over old'])
  expect(short.totals).toMatchObject({ recentlyAdded: 6, onDevice: 2 })
  expect((await getHomeShelfUuids('recentlyAdded')).join(' ')).toBe(uuids(home.recentlyAdded))
  setPodcastsMode(false)
  expect((await getHomeShelfSources()).podcasts).toEqual([])
})

test('linked copies are being read if the one read last is', async () => {
  await addBooks({
    restarted: { progress: 0.008, readAt: 9 },
    restartedCopy: { progress: 0.5, readAt: 1 },
    goneOn: { progress: 0.008, readAt: 1 },
    goneOnCopy: { progress: 0.5, readAt: 9 },
  })
  await linkBooks('restarted', 'restartedCopy')
  await linkBooks('goneOn', 'goneOnCopy')
  expect(uuids((await getHomeShelfSources()).currentlyReading)).toBe('goneOn')
})

test('finished books that arrive with a server or a backup are ordered by when they were read', async () => {
  const read = { status: 'Completed', progress: 1 } as const
  await addBooks({
    first: { ...read, readAt: 1 },
    last: { ...read, readAt: 3 },
    middle: { ...read, readAt: 2 },
  })
  expect(uuids((await getHomeShelfSources()).completed)).toBe('last middle first')
})

test('books that an import calls finished do not hide the series that are being read', async () => {
  const yesterday = Date.now() - day
  await addBooks({
    reading: { progress: 0.5, readAt: yesterday, series: { Salt: 1 } },
    done: { status: 'Completed', series: { Iron: 1 } },
    next: { series: { Iron: 2 } },
    over: { status: 'Completed', series: { Ash: 1 } },
    after: { series: { Ash: 2 } },
  })
  expect((await getTouchedSeriesPlaces()).map(({ uuid }) => uuid)).toContain('reading')
})

test('a list on Home has its first books, last joined first or in its manual order, and counts linked copies once', async () => {
  await addBooks({ a: {}, b: {}, c: {}, cCopy: {}, serial: { on: 'patreon' } })
  const list = await createList('Summer', { showOnHome: true })
  const hidden = await createList('Hidden', { showOnHome: false })
  await addBookToList('a', hidden)
  for (const [at, bookUuid] of ['cCopy', 'a', 'b', 'c', 'serial'].entries()) {
    await addBookToList(bookUuid, list)
    const createdAt = `2026-01-0${at + 1} 00:00:00`
    await db.updateTable('bookToList').set({ createdAt }).where('bookUuid', '=', bookUuid).execute()
  }
  await linkBooks('c', 'cCopy')
  const shelves = async () =>
    Object.entries(await getHomeListShelves(2)).map(([uuid, shelf]) => [
      uuid,
      shelf!.count,
      uuids(shelf!.books),
    ])
  expect(await shelves()).toEqual([[list, 3, 'b a']])
  // Widgets have all lists, and serials too
  expect(await getAllListShelves(2)).toMatchObject({
    [list]: { count: 4, books: [{ uuid: 'serial' }, { uuid: 'b' }] },
    [hidden]: { count: 1 },
  })
  await updateList(list, { manualOrder: true })
  await reorderBooksInList(list, ['c', 'a', 'b'])
  expect(await shelves()).toEqual([[list, 3, 'c a']])
})

test('the welcome counts what came since the last visit, however its time was written', async () => {
  await addBooks({
    a: { createdAt: '2026-03-01 11:59:59' },
    b: { createdAt: '2026-03-01 12:00:01', alignedAt: '2026-03-01T11:00:00.000Z' },
    c: { createdAt: '2026-03-01T12:30:00.000Z', alignedAt: '2026-03-01T13:00:00.000Z' },
    aOnNewServer: { createdAt: '2026-03-01T12:30:00.000Z', on: 'on', alignedAt: '2026-03-01T13:00:00.000Z' },
  })
  await linkBooks('aOnNewServer', 'a')
  expect(await getWelcomeSignalCounts('2026-03-01T12:00:00.000Z')).toEqual({
    newBooks: 2,
    transcriptionsFinished: 2,
  })
})

test('the page of a source has what comes from it', async () => {
  const salt = (position: number) => ({ on: 'on', series: { Salt: position }, authors: ['Ada'] })
  await addBooks({
    one: { ...salt(1), status: 'Completed', tags: ['sea', 'Storm'] },
    two: { ...salt(2), tags: ['Sea'] },
    three: { ...salt(3), status: 'Completed', ebook: 'DOWNLOADED' },
    four: { ...salt(4), audiobook: 'NONE', narrators: ['Wren'] },
    mine: { audiobook: 'DOWNLOADED', progress: 0.5, status: 'Reading', authors: ['Bo'] },
    making: { on: 'on', readaloud: 'NONE' },
    waiting: { on: 'on', readaloud: 'NONE' },
    serial: { on: 'patreon' },
  })
  await linkBooks('mine', 'four')
  await db.updateTable('readaloud').set({ status: 'QUEUED' }).execute()
  await db.updateTable('readaloud').set({ status: 'PROCESSING' }).where('bookUuid', '=', 'making').execute()
  await db.updateTable('ebook').set({ fileSizeBytes: 70 }).execute()
  await db.updateTable('audiobook').set({ fileSizeBytes: 500 }).execute()

  const source = await getSourceShelves({ serverUuid: 'on' })
  expect(uuids(source.continueBooks)).toBe('mine')
  expect(uuids(source.recentlyAdded)).toBe('one two three mine making waiting')
  expect(uuids(source.finished).split(' ').toSorted()).toEqual(['one', 'three'])
  // The fourth book is next, and is being read already
  expect(uuids(source.upNext)).toBe('')
  expect(uuids(source.making)).toBe('making waiting')
  expect(source.series).toMatchObject([{ name: 'Salt', count: 4 }])
  expect(uuids(source.series[0]!.books)).toBe('one two three')
  expect(source.authors).toMatchObject([{ name: 'Ada', count: 4, imageUrl: null }])
  expect(source.narrators).toMatchObject([{ name: 'Wren', count: 1 }])
  expect(source.genres.map(({ name, count }) => [name.toLowerCase(), count])).toEqual([
    ['sea', 2],
    ['storm', 1],
  ])
  expect(source.counts).toEqual({ total: 6, downloaded: 1, reading: 1, finished: 2 })
  expect(source.storage).toEqual({ ebook: 70, audiobook: 0, readaloud: 0 })

  await db.deleteFrom('position').execute()
  expect(uuids((await getSourceShelves({ serverUuid: 'on' })).upNext)).toBe('mine')

  const device = await getSourceShelves({ localOnly: true })
  expect([device.recentlyAdded, device.feeds].map(uuids)).toEqual(['mine', ''])
  expect(device.storage.audiobook).toBe(500)
  const all = await getSourceShelves({})
  expect(all.counts.total).toBe(6)
  expect(uuids(all.feeds)).toBe('serial')

  // What was marked as unread has a place at its beginning. The other was read in its copy on this device
  await addBooks({ begun: { on: 'on' }, imported: { progress: 0.3 }, unread: { on: 'on', progress: 0 } })
  await linkBooks('begun', 'imported')
  const { continueBooks, counts } = await getSourceShelves({ serverUuid: 'on' })
  expect([uuids(continueBooks), counts.reading]).toEqual(['begun', 1])

  // Without links, a book that was finished in another copy counts neither
  await addBooks({ twin: { on: 'on' }, finished: { status: 'Completed' } })
  await linkBooks('twin', 'finished')
  setLinkingMode(false)
  onTestFinished(() => setLinkingMode(true))
  const apart = await getSourceShelves({ serverUuid: 'on' })
  expect([apart.finished.length, apart.counts.finished]).toEqual([2, 2])
})

test("a source's page names no person or genre that only a podcast has: their pages don't list it", async () => {
  await addBooks({
    one: { on: 'on', authors: ['Ada'], tags: ['Sea'] },
    show: { on: 'on', authors: ['Ada', 'Radio'], narrators: ['Wren'], tags: ['News'] },
  })
  await insertRows(db, 'podcast', [{ source: 'rss', addedAt: 1, updatedAt: 1, bookUuid: 'show' }])
  const { authors, narrators, genres } = await getSourceShelves({ serverUuid: 'on' })
  expect([authors, narrators, genres].map((named) => named.map(({ name, count }) => [name, count]))).toEqual([
    [['Ada', 1]],
    [],
    [['Sea', 1]],
  ])
})

test("a source's page leaves out the libraries that aren't chosen, also where another source has the book", async () => {
  await addBooks({
    hidden: { on: 'orbit', opdsEntryId: '1', authors: ['Ada'] },
    copy: { on: 'on', authors: ['Ada'] },
    kept: { on: 'orbit', opdsEntryId: '2', ebook: 'DOWNLOADED', authors: ['Ada'] },
  })
  await linkBooks('hidden', 'copy')
  const { recentlyAdded, counts, authors } = await getSourceShelves({ serverUuid: 'orbit' })
  expect([uuids(recentlyAdded), counts.total, authors[0]?.count]).toEqual(['kept', 1, 1])
})

test('the page of a server that is switched off shows no books, also where another source has them', async () => {
  await addBooks({
    mine: { ebook: 'DOWNLOADED' },
    copy: { on: 'on', series: { Salt: 1 }, authors: ['Ada'] },
  })
  await linkBooks('mine', 'copy')
  await updateServer('on', { enabled: 'false' })
  onTestFinished(() => updateServer('on', { enabled: 'true' }))
  const { recentlyAdded, series, authors, counts } = await getSourceShelves({ serverUuid: 'on' })
  expect([recentlyAdded, series, authors, counts.total]).toEqual([[], [], [], 0])
})
