import { afterAll, expect, test } from 'vitest'
import { redirect, startTestServer } from '../../test/servers/base.ts'
import { setOwnServers } from './home-network.ts'
import { send } from './outgoing.ts'

const router = await startTestServer({ 'GET /reboot': () => ({ body: 'rebooted' }) })
const catalog = await startTestServer({
  'GET /cover': () => ({ body: 'cover' }),
  'GET /moved': () => redirect(`${router.url}/reboot`),
})
const proxy = await startTestServer({
  'GET /opds': () => redirect(`${moved.url}/opds`),
  'GET /cover': () => redirect(`${router.url}/reboot`),
})
const moved = await startTestServer({
  'GET /opds': () => ({ body: 'feed' }),
  'GET /cover': () => ({ body: 'cover' }),
})
afterAll(() => Promise.all([router, catalog, proxy, moved].map((server) => server.stop())))

async function ask(url: string, namedBy?: string) {
  const answer = await send({ url, headers: [], signal: AbortSignal.timeout(5000), namedBy })
  return answer.body.text()
}

test('an address in a stranger’s file reaches the home network only where a server of the user is', async () => {
  setOwnServers('library', [catalog.url])
  const sameByName = catalog.url.replace('127.0.0.1', 'localhost')
  expect(await ask(`${catalog.url}/cover`, '')).toBe('cover')
  expect(await ask(`${sameByName}/cover`, '')).toBe('cover')
  // What the user typed goes anywhere
  expect(await ask(`${router.url}/reboot`)).toBe('rebooted')
  expect(await ask(`${router.url}/reboot`, `${router.url}/feed`)).toBe('rebooted')

  router.requests.length = 0
  const port = new URL(router.url).port
  const attacks = [
    `${router.url}/reboot`,
    `http://localhost:${port}/reboot`,
    `http://[::ffff:127.0.0.1]:${port}/reboot`,
    `http://0.0.0.0:${port}/reboot`,
    `http://2130706433:${port}/reboot`,
    `${catalog.url}/moved`,
  ]
  for (const url of attacks)
    await expect(ask(url, `${catalog.url}/feed`), url).rejects.toMatchObject({ code: 'HOME_NETWORK' })
  expect(router.requests).toEqual([])
})

test('a server at home may redirect its own address to another one', async () => {
  const typed = `${proxy.url}/opds`
  await expect(ask(`${moved.url}/cover`, typed)).rejects.toMatchObject({ code: 'HOME_NETWORK' })
  expect(await ask(typed, typed)).toBe('feed')
  setOwnServers('library', [`${typed}/`])
  expect(await ask(typed, '')).toBe('feed')
  expect(await ask(`${moved.url}/cover`, '')).toBe('cover')
  await expect(ask(`${proxy.url}/cover`, '')).rejects.toMatchObject({ code: 'HOME_NETWORK' })
})
