import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { db } from '#app/database/handles.ts'
import { bookLocatorChanged, navItemPressed, voduroSessionEnded } from '#app/store/actions.ts'
import { store } from '#app/startup/store.ts'
import { openLibrary } from '../../../test/library.ts'
import { isPlayingChanged } from '#app/features/playback/bookshelf-slice.ts'

beforeAll(openLibrary)
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: 0 })
  await db.deleteFrom('readingSession').execute()
})
afterEach(async () => {
  await at(0, voduroSessionEnded({ bookUuid: '', reason: 'closed' }))
  vi.useRealTimers()
})

const place = { locator: { href: 'one.xhtml', type: 'application/xhtml+xml' }, timestamp: 0 }
const turn = (bookUuid: string) => bookLocatorChanged({ bookUuid, format: 'readaloud', ...place })
const closed = voduroSessionEnded({ bookUuid: 'a', reason: 'closed' })
/** Does something so many seconds after the start, and gives what is stored then. */
async function at(seconds: number, action: Parameters<typeof store.dispatch>[0]) {
  vi.setSystemTime(seconds * 1000)
  store.dispatch(action)
  // what the effect writes goes first
  for (let turns = 0; turns < 3; turns++) await db.selectFrom('status').selectAll().execute()
  const rows = await db.selectFrom('readingSession').selectAll().orderBy('startedAt').execute()
  return rows.map(
    (row) => `${row.bookUuid} ${row.format} ${row.startedAt / 1000}-${row.endedAt / 1000}: ${row.seconds}`,
  )
}

test('reading counts from page to page, until nobody turns them', async () => {
  expect(await at(0, turn('a'))).toEqual(['a readaloud 0-0: 0'])
  expect(await at(10, turn('a'))).toEqual(['a readaloud 0-0: 0'])
  expect(await at(20, turn('a'))).toEqual(['a readaloud 0-20: 20'])
  expect(await at(199, turn('a'))).toEqual(['a readaloud 0-199: 199'])
  expect(await at(379, turn('a'))).toEqual(['a readaloud 0-199: 199', 'a readaloud 379-379: 0'])
  expect(await at(979, closed)).toEqual(['a readaloud 0-199: 199', 'a readaloud 379-979: 180'])
  expect(await at(980, closed)).toHaveLength(2)
})

test('another book is another session; pages that turn while it plays are none', async () => {
  store.dispatch(turn('a'))
  expect(await at(1, turn('a'))).toEqual(['a readaloud 0-0: 0'])
  expect(await at(2, navItemPressed({ bookUuid: 'b', ...place }))).toEqual([
    'a readaloud 0-0: 0',
    'b ebook 2-2: 0',
  ])
  store.dispatch(isPlayingChanged({ isPlaying: true }))
  expect(await at(30, turn('c'))).toHaveLength(2)
  store.dispatch(isPlayingChanged({ isPlaying: false }))
})
