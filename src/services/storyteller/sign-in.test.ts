import { afterAll, beforeAll, expect, test } from 'vitest'
import { db } from '#app/database/handles.ts'
import { listServerConnections } from '#app/database/servers/connections.ts'
import { getServers, updateServer } from '#app/database/servers/servers.ts'
import { signInAdvice } from '#app/features/sources/server-address.ts'
import { saveServerSession } from '#app/features/sources/server-credentials.ts'
import { store } from '#app/startup/store.ts'
import { openLibrary } from '../../../test/library.ts'
import { json, SIGN_IN_PAGE } from '../../../test/servers/base.ts'
import { startStoryteller } from '../../../test/servers/storyteller.ts'
import { refreshPermissions } from './permission-refresh.ts'
import { addStorytellerSession, exchangeToken } from './sign-in.ts'
import { syncStorytellerBooks } from './sync.ts'

const peer = await startStoryteller()
const other = await startStoryteller()
beforeAll(openLibrary)
afterAll(() => Promise.all([peer.stop(), other.stop()]))

test('a server that is added again by another address stays one, and another server is a second', async () => {
  const add = (serverUrl: string, { tokens } = peer, username = 'reader') =>
    addStorytellerSession(
      { serverUrl, sessionToken: { access_token: tokens.issue() }, username },
      store.dispatch,
      'Attic',
    )
  peer.addBook({ title: 'Salt' })
  const uuid = await add(peer.url)
  await syncStorytellerBooks(uuid, store.dispatch)
  await updateServer(uuid, { enabled: 'false' })

  const elsewhere = peer.url.replace('127.0.0.1', 'localhost')
  expect(await add(`${elsewhere}/`)).toBe(uuid)
  expect(await getServers()).toMatchObject([{ baseUrl: elsewhere, enabled: 'true', name: 'Attic' }])
  expect((await listServerConnections(uuid)).map(({ url }) => url)).toEqual([peer.url, elsewhere])
  // Its first address is known, too
  expect(await add(peer.url)).toBe(uuid)

  // A server that answers everything with a page, as behind some proxies
  other.route('GET /api/v2/books/:id', () => ({ body: '<!doctype html>' }))
  expect(await add(other.url, other)).not.toBe(uuid)
  expect(await add(elsewhere, peer, 'partner')).not.toBe(uuid)
  expect(await getServers()).toHaveLength(3)

  // The administrator has renamed the reader
  await refreshPermissions(uuid, store.dispatch)
  const books = () => db.selectFrom('book').select('uuid').where('serverUuid', '=', uuid).execute()
  const before = await books()
  expect(before).toHaveLength(1)
  const session = { serverUrl: elsewhere, sessionToken: { access_token: peer.tokens.issue() } }
  await saveServerSession(
    { ...session, serverUuid: uuid, username: 'ida', accountId: 'reader-id' },
    store.dispatch,
  )
  expect(await books()).toEqual(before)
})

const OTHER = 'No Storyteller server answers at this address. Check it, and add its path if it has one.'
test.each([
  ['another site', SIGN_IN_PAGE, OTHER],
  ['a server without this sign-in', { status: 404 }, OTHER],
  ['a proxy whose server is down', { ...SIGN_IN_PAGE, status: 502 }, 'The server answered 502.'],
  ['a server that refuses the account', json({ message: 'Account disabled' }, 403), 'Account disabled'],
])('a sign-in that fails at %s says why', async (_, reply, advice) => {
  peer.fail('POST /api/v2/token/app', { times: 1, reply })
  const failure = await exchangeToken(`${peer.url}/api/v2/token/app`, 'token').catch(
    (error: unknown) => error,
  )
  expect(signInAdvice(failure, 'Storyteller')).toBe(advice)
})
