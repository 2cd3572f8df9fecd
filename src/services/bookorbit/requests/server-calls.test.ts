import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { bookOrbitCoverUrl } from '#app/core/cover-addresses.ts'
import { serverPictureAddress } from '#app/core/server-pictures.ts'
import { bearerHeader } from '#app/features/downloads/runners/transfer.ts'
import type { BookOrbitClient } from '#app/services/bookorbit/client.ts'
import { openLibrary } from '../../../../test/library.ts'
import { addBookOrbitServer } from '../../../../test/servers/add-bookorbit.ts'
import { json } from '../../../../test/servers/base.ts'
import { type BookOrbitPeer, startBookOrbit } from '../../../../test/servers/bookorbit.ts'
import { bulkAdminAction, listAdminRequests, listMyRequests } from './api.ts'
import { streamRequestSearch } from './search.ts'

const SEARCH = 'GET /api/v1/metadata-fetch/stream'
let peer: BookOrbitPeer
let client: BookOrbitClient
beforeAll(openLibrary)
beforeEach(async () => {
  peer = await startBookOrbit()
  peer.state.candidates.push(...['One', 'Two'].map((title) => ({ provider: 'p', providerId: title, title })))
  ;({ client } = await addBookOrbitServer(peer))
})
afterEach(() => peer.stop())

async function search(stopAtFirst = false): Promise<string[]> {
  const titles: string[] = []
  const controller = new AbortController()
  await streamRequestSearch(client, 'sea', 'both', {
    signal: controller.signal,
    onCandidates(candidates) {
      titles.push(...candidates.map(({ title }) => title))
      if (stopAtFirst) controller.abort()
    },
  })
  return titles
}

test('a search renews a refused token once', async () => {
  peer.tokens.expire()
  expect(await search()).toEqual(['One', 'Two'])
  peer.fail(SEARCH, { reply: json({}, 401) })
  await expect(search()).rejects.toThrow('Sign in to BookOrbit again.')
  expect(peer.received(SEARCH)).toHaveLength(4)
})

test('results arrive while the stream is open; a cancel ends it quietly, a broken connection with an error', async () => {
  peer.fail(SEARCH, { stallAfter: 70, times: 1 })
  expect(await search(true)).toEqual(['One'])
  peer.fail(SEARCH, { cutAfter: 70 })
  await expect(search()).rejects.toThrow('Could not reach BookOrbit to search.')
})

test('long lists are read and acted on a hundred at a time', async () => {
  const all = Array.from({ length: 240 }, (_, at) => ({
    id: at + 1,
    userId: 1,
    status: 'pending',
    mediaKind: 'ebook',
  }))
  peer.api('GET /book-requests', ({ query }) => {
    const end = Number(query.get('page')) * 100
    return json({ items: all.slice(end - 100, end), total: all.length })
  })
  peer.api('POST /admin/book-requests/approve', (request) =>
    json({ updated: request.json<{ ids: number[] }>().ids.slice(1), failed: [{}] }),
  )
  const ids = (await listMyRequests(client)).map(({ id }) => id)
  expect(await bulkAdminAction(client, 'approve', ids)).toMatchObject({ updated: 237, failed: { length: 3 } })
})

test('a server that refuses members it does not know is asked without them', async () => {
  peer.state.isOldRelease = true
  peer.state.bookRequests.push(
    ...['failed', 'available', 'pending'].map((status, at) => ({
      id: at + 1,
      userId: 1,
      status,
      mediaKind: 'ebook',
      createdAt: `2026-08-0${3 - at}T00:00:00.000Z`,
    })),
  )
  expect(await search()).toEqual(['One', 'Two'])
  expect((await listAdminRequests(client, 'needs_action')).map(({ status }) => status)).toEqual([
    'pending',
    'failed',
  ])
  const cover = `${peer.url}/api/v1/books/1/cover?t=1&size=display`
  expect(await serverPictureAddress(cover, bearerHeader(await client.accessToken()))).toMatch(/png/)
  expect(bookOrbitCoverUrl(cover, 600)).toBe(`${peer.url}/api/v1/books/1/cover?t=1`)
})
