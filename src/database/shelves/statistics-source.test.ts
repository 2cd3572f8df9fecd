import { beforeAll, expect, test } from 'vitest'
import { createBooks } from '#app/database/books/books.ts'
import { setPodcastsMode } from '#app/database/entries/podcasts-mode.ts'
import { db } from '#app/database/handles.ts'
import { insertRows } from '#app/database/insert-rows.ts'
import { setLinkingMode } from '#app/database/links/linking-mode.ts'
import { openLibrary } from '../../../test/library.ts'
import { getListeningSecondsByUuids } from './listening-time.ts'
import { getLibrarySnapshotRows } from './snapshot-rows.ts'
import { getLibraryStatsSource } from './statistics-source.ts'
import { getStatusByName, setBookStatuses } from './statuses.ts'

const tracks = (...durations: (number | undefined)[]) =>
  JSON.stringify({ readingOrder: durations.map((duration) => ({ href: 'a', type: 'audio/mpeg', duration })) })
const by = (name: string, role = 'aut') => ({ uuid: `${name} ${role}`, name, role })

// "copy" is the same book from another source, "gone" from one that is switched off
beforeAll(async () => {
  await openLibrary()
  await insertRows(db, 'server', [
    { uuid: 'off', baseUrl: 'http://127.0.0.1', provider: 'opds_manual', enabled: 'false' },
  ])
  await createBooks(db, [
    {
      book: { uuid: 'book', title: 'Salt &amp; Ember' },
      creators: [by('Zoe'), by('Wren', 'nrt'), by('Ed', 'edt')],
    },
    {
      book: { uuid: 'copy', title: 'Salt' },
      creators: [by('Ada'), by('Lark', 'nrt')],
      series: [{ uuid: 'series', name: 'The Salt', position: 1 }],
    },
    { book: { uuid: 'gone', title: 'Salt', serverUuid: 'off' }, creators: [by('Aaron')] },
    { book: { uuid: 'tracks', title: '[1984]' } },
    { book: { uuid: 'bare', title: 'Bare' } },
  ])
  await db.insertInto('bookGroup').values({ uuid: 'group', primaryBookUuid: 'book' }).execute()
  await insertRows(
    db,
    'bookLink',
    ['book', 'copy', 'gone'].map((uuid) => ({ uuid, bookUuid: uuid, groupUuid: 'group', origin: 'manual' })),
  )
  const readaloud = { uuid: 'r', downloadStatus: 'NONE', status: 'ALIGNED' } as const
  await insertRows(db, 'ebook', [{ uuid: 'e', bookUuid: 'book', downloadStatus: 'NONE' }])
  await insertRows(db, 'audiobook', [
    { uuid: 'a', bookUuid: 'copy', downloadStatus: 'NONE', manifest: tracks(680, undefined, 20) },
    {
      uuid: 'b',
      bookUuid: 'tracks',
      downloadStatus: 'NONE',
      durationSeconds: 30.4,
      manifest: tracks(10.4, undefined, 20),
    },
  ])
  await insertRows(db, 'readaloud', [{ ...readaloud, bookUuid: 'bare', audioManifest: tracks(undefined) }])
  await setBookStatuses('tracks', (await getStatusByName('Completed')).uuid)
  await setBookStatuses('copy', (await getStatusByName('Reading')).uuid)
  const marks = ['book', 'book', 'copy', 'tracks'].map((bookUuid, at) => ({
    uuid: `${at}`,
    bookUuid,
    locator: '{}',
  }))
  await insertRows(
    db,
    'highlight',
    marks.map((mark) => ({ ...mark, color: 'yellow' })),
  )
  await insertRows(db, 'bookmark', marks.slice(2))
  await insertRows(
    db,
    'position',
    [
      ['copy', 0.4, 2000],
      ['tracks', 0.7, 1000],
      // Only opened
      ['bare', 0.001, 3000],
    ].map(([bookUuid, totalProgression, timestamp]) => ({
      uuid: `${bookUuid}`,
      bookUuid: `${bookUuid}`,
      timestamp: Number(timestamp),
      locator: JSON.stringify({ locations: { totalProgression } }),
    })),
  )
})

test('statistics know each entry once, with all that its copies have', async () => {
  setLinkingMode(true)
  const { books, ...counts } = await getLibraryStatsSource()
  const byUuid = Object.fromEntries(books.map(({ uuid, ...book }) => [uuid, book]))
  expect(byUuid).toEqual({
    book: {
      title: 'Salt & Ember',
      audioSeconds: 700,
      copies: expect.arrayContaining(['copy', 'gone']),
      statusName: 'Reading',
      authors: [{ name: 'Ada' }, { name: 'Zoe' }],
      narrators: [{ name: 'Lark' }, { name: 'Wren' }],
      series: [{ name: 'The Salt' }],
    },
    tracks: expect.objectContaining({
      title: '[1984]',
      audioSeconds: 30.4,
      statusName: 'Completed',
    }),
    bare: expect.objectContaining({ audioSeconds: 0 }),
  })
  expect(counts).toEqual({ highlightCount: 4, bookmarkCount: 2 })

  // Its episodes were marked as played
  const show = { bookUuid: 'tracks', source: 'rss', addedAt: 1, updatedAt: 1 }
  await insertRows(db, 'podcast', [show])
  setPodcastsMode(true)
  const finished = (await getLibraryStatsSource()).books.filter(
    ({ statusName }) => statusName === 'Completed',
  )
  await db.deleteFrom('podcast').execute()
  expect(finished).toEqual([])

  setLinkingMode(false)
  const apart = await getLibraryStatsSource()
  expect(apart.books.map(({ uuid, audioSeconds }) => [uuid, audioSeconds])).toEqual(
    expect.arrayContaining([
      ['book', 0],
      ['copy', 700],
    ]),
  )
  expect(apart.highlightCount).toBe(4)
})

test('listening time is that of the tracks', async () => {
  expect(await getListeningSecondsByUuids(['copy', 'tracks', 'bare', 'book', 'missing'])).toEqual(
    new Map([
      ['copy', 700],
      ['tracks', 30],
    ]),
  )
})

test('widgets are offered what was opened last, with its copies', async () => {
  setLinkingMode(true)
  const rows = await getLibrarySnapshotRows()
  expect(rows[0]).toEqual({
    uuid: 'book',
    title: 'Salt & Ember',
    author: 'Ada',
    series: 'The Salt',
    canRead: true,
    canListen: true,
    progress: 0.4,
    copies: ['copy'],
  })
  expect(rows.map(({ uuid, progress }) => [uuid, progress])).toEqual([
    ['book', 0.4],
    ['tracks', 0.7],
    ['bare', null],
  ])
  expect(await getLibrarySnapshotRows(1)).toEqual(rows.slice(0, 1))

  setLinkingMode(false)
  const apart = await getLibrarySnapshotRows()
  expect(apart.find(({ uuid }) => uuid === 'book')).toMatchObject({
    author: 'Zoe',
    canListen: false,
    progress: null,
    copies: [],
  })
})
