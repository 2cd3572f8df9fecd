import { beforeAll, expect, test, vi } from 'vitest'
import { coverCache } from '#app/platform/display/images.ts'
import { fillLibrary, openLibrary } from '../../../test/library.ts'
import { applyCoverCacheLimit, bookOrbitWarmUrls, resolveCoverCacheLimit } from './cover-cache.ts'

const base = 'http://home/api/v1/books'
beforeAll(async () => {
  await openLibrary()
  await fillLibrary(50)
})

const covers = (ebookCoverUrl: string | null, audiobookCoverUrl: string | null = null) => ({
  ebookCoverUrl,
  audiobookCoverUrl,
})

test('covers are fetched ahead as far as there is room for them', () => {
  const books = [1, 2, 3].map((id) => covers(`${base}/${id}/cover`, `${base}/${id}/cover?medium=audio`))
  const roomFor = (count: number) => (count * 61_440) / 0.8
  expect(bookOrbitWarmUrls([covers('https://x/1.jpg'), ...books, ...books], roomFor(100))).toHaveLength(6)
  expect(bookOrbitWarmUrls(books, roomFor(3))).toEqual([
    `${base}/1/thumbnail`,
    `${base}/1/thumbnail?medium=audio`,
    `${base}/2/thumbnail`,
  ])
  expect(bookOrbitWarmUrls(books, 0)).toEqual([])
})

test('the limit reaches the cache once, and room is made only when that is asked', async () => {
  const setLimit = vi.spyOn(coverCache, 'setLimit')
  const trim = vi.spyOn(coverCache, 'trim')
  expect(await resolveCoverCacheLimit(0)).toBe(200)
  for (const options of [{}, {}, { trim: true }]) {
    applyCoverCacheLimit(300, options)
    await expect.poll(() => setLimit).toHaveBeenCalled()
  }
  await expect.poll(() => trim).toHaveBeenCalledOnce()
  expect(setLimit.mock.calls).toEqual([[300 * 1_048_576]])
})
