import { beforeAll, expect, test, vi } from 'vitest'
import {
  getAuthorSummaries,
  getLibraryCatalogStats,
  getListBookCounts,
} from '#app/database/entries/counts.ts'
import {
  getBooksInAnyList,
  getBooksWithAnnotations,
  getBooksWithStatus,
  getSerialBooks,
} from '#app/database/entries/entry-lists.ts'
import { db } from '#app/database/handles.ts'
import { insertRows } from '#app/database/insert-rows.ts'
import { setLinkingMode } from '#app/database/links/linking-mode.ts'
import { getLibraryListeningSeconds } from '#app/database/shelves/listening-time.ts'
import { openLibrary } from '../../../test/library.ts'
import { addBooks, addServer, linkBooks } from '../../../test/small-library.ts'
import {
  getBookByOpdsEntryId,
  getBookKeyRows,
  getBookMatchFields,
  getBooksByServerBookUuids,
  getLocalContentKeyMatches,
  getPatreonCampaignBookUuid,
  getServerBookUuidMap,
  withSharedBookKeyRows,
} from './lookups.ts'

beforeAll(async () => {
  await openLibrary()
  setLinkingMode(true)
  await addServer('on', 'storyteller_manual')
  await addServer('patreon', 'patreon_manual')
  await addBooks({
    a: { on: 'on', serverBookUuid: 's1', title: 'A &amp; B', authors: ['Ada', 'bo'], audiobook: 'NONE' },
    b: { on: 'on', opdsEntryId: 'o1', authors: ['Ada'], progress: 0.5, status: 'Reading' },
    b2: { localContentKey: 'k', authors: ['Zoe'], status: 'Completed', ebook: 'DOWNLOADED' },
    c: { localContentKey: 'k', authors: ['Ada', 'Bo'], progress: 0.25 },
    d: { authors: ['Ada'] },
    post: { on: 'patreon', patreonPostId: '42' },
    campaign: { on: 'patreon', patreonPostId: 'campaign:42', ebook: 'NONE' },
    opened: { on: 'patreon', progress: 0.2 },
    free: { on: 'patreon', patreonPostId: 'campaign:7', authors: ['Sy'] },
  })
  await linkBooks('b', 'b2')
  await insertRows(db, 'patreonMembership', [
    { serverUuid: 'patreon', campaignId: '7', paid: 0, updatedAt: 1 },
  ])
  await insertRows(db, 'list', [{ uuid: 'l', name: 'Next' }])
  await insertRows(
    db,
    'bookToList',
    ['b', 'b2', 'c', 'post'].map((bookUuid) => ({ uuid: bookUuid, bookUuid, listUuid: 'l' })),
  )
  const manifest = JSON.stringify({ readingOrder: [{ href: 'a', type: 'audio/mpeg', duration: 10.5 }] })
  await db.updateTable('audiobook').set({ manifest }).execute()
})
const uuids = (rows: { uuid: string }[]) => rows.map(({ uuid }) => uuid).join(' ')

test('a book is known by the ids of its source', async () => {
  expect(await getBookByOpdsEntryId('on', 'o1')).toMatchObject({ uuid: 'b' })
  expect(await getBookByOpdsEntryId('patreon', 'o1')).toBeNull()
  expect((await getBooksByServerBookUuids('on', ['s1', 's2'])).get('s1')).toMatchObject({ title: 'A & B' })
  expect(await getServerBookUuidMap('on')).toEqual(new Map([['s1', 'a']]))
  expect(await getPatreonCampaignBookUuid('patreon', '42')).toBe('campaign')
  expect(await getLocalContentKeyMatches('k')).toEqual([
    { uuid: 'b2', downloaded: true },
    { uuid: 'c', downloaded: false },
  ])
  expect(await getBookMatchFields('a')).toMatchObject({
    title: 'A & B',
    authors: [{ name: 'Ada' }, { name: 'bo' }],
  })
})

test('the steps of a job share one read of all keys', async () => {
  const execute = vi.spyOn(db.getExecutor(), 'executeQuery')
  await withSharedBookKeyRows(async () => {
    expect(await getBookKeyRows()).toHaveLength(9)
    await withSharedBookKeyRows(getBookKeyRows)
    await getBookKeyRows()
  })
  expect(execute).toHaveBeenCalledTimes(1)
  await Promise.all([getBookKeyRows(), getBookKeyRows()])
  expect(execute).toHaveBeenCalledTimes(3)
})

test('lists and counts go by entries', async () => {
  expect(await getAuthorSummaries()).toMatchObject([
    { name: 'Ada', bookCount: 4, coverBookUuids: ['a', 'b', 'c'] },
    { name: 'Bo', bookCount: 1 },
    { name: 'bo', bookCount: 1 },
    { name: 'Zoe', bookCount: 1, coverBookUuids: ['b'] },
  ])
  const stats = await getLibraryCatalogStats()
  expect(stats).toMatchObject({ books: 7, authors: 4, audiobooks: 1, ebooks: 2, readalouds: 0 })
  const places = stats.inProgressCandidates.map(({ locator }) => locator?.locations?.totalProgression)
  expect(new Set(places)).toEqual(new Set([0.2, 0.25]))
  expect(await getListBookCounts()).toEqual(new Map([['l', 2]]))
  setLinkingMode(false)
  expect(await getListBookCounts()).toEqual(new Map([['l', 3]]))
  setLinkingMode(true)
  expect(uuids(await getBooksInAnyList())).toBe('b c')
  expect(uuids(await getBooksWithStatus('Completed'))).toBe('b')
  expect(uuids(await getSerialBooks())).toBe('opened campaign')
  expect(await getLibraryListeningSeconds()).toBe(10.5)

  await insertRows(db, 'highlight', [{ uuid: 'h', bookUuid: 'a', color: 'red', locator: '{"href":"x"}' }])
  const marked = await getBooksWithAnnotations()
  expect(marked).toHaveLength(9)
  expect(marked.find(({ uuid }) => uuid === 'a')).toMatchObject({
    bookmarks: [],
    highlights: [{ uuid: 'h', color: 'red', locator: { href: 'x' } }],
  })
})
