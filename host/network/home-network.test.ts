import { afterAll, expect, test } from 'vitest'
import { redirect, startTestServer } from '../../test/servers/base.ts'
import { setOwnServers } from './home-network.ts'
import { send } from './outgoing.ts'

const router = await startTestServer({ 'GET /reboot': () => ({ body: 'rebooted' }) })
const catalog = await startTestServer({
  'GET /cover': () => ({ body: 'cover' }),
  'GET /moved': () => redirect(`${router.url}/reboot`),
})
afterAll(() => Promise.all([router.stop(), catalog.stop()]))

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
