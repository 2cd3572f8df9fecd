import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ServerProvider } from '#app/database/schema.ts'
import { cachedFile, imageAddress } from '#app/platform/display/images.ts'
import { openLibrary } from '../../../test/library.ts'
import { startTestServer } from '../../../test/servers/base.ts'
import { addBooks, addServer } from '../../../test/small-library.ts'
import { bookCoverArt } from './cover-art.ts'
import { forgetServerCovers } from './forget-covers.ts'

const peer = await startTestServer({
  'GET /*path': () => ({ headers: { 'content-type': 'image/png' }, body: 'picture' }),
})
beforeAll(openLibrary)
afterAll(() => peer.stop())

test.each<[ServerProvider, string | null]>([
  ['storyteller_manual', null],
  ['plex_manual', '/photo/:/transcode?width=400&height=400&url=x'],
  ['bookorbit_manual', '/api/v1/books/7/cover?v=2'],
  ['opds_manual', '/cover.png'],
])('a cover of %s is forgotten as it was loaded, in each size', async (provider, path) => {
  const baseUrl = peer.url
  await addServer(provider, provider, { baseUrl })
  const covers = {
    serverBookUuid: `book of ${provider}`,
    serverUpdatedAt: '2026-01-01',
    ebookCoverUrl: path && baseUrl + path,
    audiobookCoverUrl: path && baseUrl + path,
  }
  await addBooks({ [provider]: { on: provider, ...covers } })
  const book = {
    ...covers,
    serverProvider: provider,
    ebookCoverLocalPath: null,
    audiobookCoverLocalPath: null,
  }
  const loaded = (['ebook', 'audio'] as const).flatMap((kind) =>
    [60, 150, 900].flatMap(
      (displayWidth) =>
        bookCoverArt({ book, kind, baseUrl, displayWidth, dataDirectory: null, pixelRatio: 2 }).sources,
    ),
  )
  await Promise.all(loaded.map((address) => imageAddress(address)))
  const held = async () =>
    (await Promise.all(loaded.map((address) => cachedFile(address)))).filter((file) => file !== null)
  expect(await held()).toHaveLength(loaded.length)
  expect(await forgetServerCovers(provider)).toBe(true)
  expect(await held()).toEqual([])
})
