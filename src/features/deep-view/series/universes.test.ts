import { beforeAll, expect, test } from 'vitest'
import { setLinkingMode } from '#app/database/links/linking-mode.ts'
import { runSummaryLine } from '#app/features/history/series-run.ts'
import { openLibrary } from '../../../../test/library.ts'
import { addBooks, linkBooks } from '../../../../test/small-library.ts'
import { loadUniverseLectern } from './identity.ts'
import {
  createUniverse,
  deleteUniverse,
  getUniverse,
  moveSeriesInUniverse,
  setSeriesUniverse,
  setUniverseSeriesOrder,
} from './universes.ts'

beforeAll(openLibrary)

test('series join at the end, move within bounds and belong to one universe', async () => {
  await expect(createUniverse('  ')).rejects.toThrow('A universe needs a name')
  const [first, second] = [await createUniverse('First'), await createUniverse('Second')]
  const order = async () => (await getUniverse(first))?.seriesKeys.join('')
  for (const key of ['a', 'b', 'c', 'a']) await setSeriesUniverse(key, first)
  await moveSeriesInUniverse(first, 'a', -1)
  expect(await order()).toBe('abc')
  await moveSeriesInUniverse(first, 'b', 1)
  expect(await order()).toBe('acb')
  await setUniverseSeriesOrder(first, ['b', 'b', 'x'])
  expect(await order()).toBe('bac')
  await setSeriesUniverse('a', second)
  await deleteUniverse(second)
  await setSeriesUniverse('b', second)
  expect(await order()).toBe('bc')
})

test('a universe counts linked copies once and keeps a series whose books are gone', async () => {
  await addBooks({
    one: { ebook: 'DOWNLOADED', series: { 'The Tides': 1 }, status: 'Completed' },
    two: { ebook: 'DOWNLOADED', series: { Tides: 3 }, progress: 0.4, readAt: 5000 },
    copy: { audiobook: 'DOWNLOADED', series: { 'The Tides': 2 } },
  })
  setLinkingMode(true)
  await linkBooks('two', 'copy')
  const uuid = await createUniverse('Sea')
  for (const key of ['tides', 'lost']) await setSeriesUniverse(key, uuid)
  const { run } = (await loadUniverseLectern(uuid))!
  expect(run.series.map((item) => [item.series.name, runSummaryLine(item.run)])).toEqual([
    ['The Tides', 'Book 2 of 2 · 1 finished'],
    ['lost', 'No books on this device'],
  ])
  expect(run.currentSeries?.run.leftOff).toMatchObject({ uuid: 'two', position: 2, progress: 0.4 })
})
