/*
 * Drives the BookOrbit client, its sign-ins and the stored server records against a peer server
 * that records requests and can be told to refuse, delay or redirect a route. Each test gets a new
 * peer and adds it as a server through the setup hooks. A test first changes the peer's state or
 * the stored session, then calls the client and checks the result, often together with what the
 * peer received or what is stored afterwards. The last group only checks how the address of a
 * sign-in window is read.
 */
import { afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createServerConnection } from '#app/database/servers/connections.ts'
import { getServer, updateServer } from '#app/database/servers/servers.ts'
import { addServer } from '#app/features/sources/add-server.ts'
import { allowLoginAt } from '#app/features/sources/server-credentials.ts'
import { secureStore } from '#app/platform/storage/secure-store.ts'
import { store } from '#app/startup/store.ts'
import { openLibrary } from '../../../test/library.ts'
import { addBookOrbitServer } from '../../../test/servers/add-bookorbit.ts'
import { json, redirect } from '../../../test/servers/base.ts'
import { addSingleSignOn } from '../../../test/servers/bookorbit-sso.ts'
import { type BookOrbitPeer, ORBIT_PASSWORD, startBookOrbit } from '../../../test/servers/bookorbit.ts'
import { BookOrbitClient } from './client.ts'
import { syncBookOrbit } from './library/sync.ts'
import { readOidcCallback } from './oidc.ts'
import { bookOrbitClient } from './session.ts'
import { signInWithBookOrbitSso } from './sso.ts'

vi.mock('expo-router', () => ({ router: { push: vi.fn() } }))

let peer: BookOrbitPeer
let client: BookOrbitClient
let serverUuid: string
beforeAll(openLibrary)
beforeEach(async () => {
  peer = await startBookOrbit()
  ;({ client, serverUuid } = await addBookOrbitServer(peer))
})
afterEach(() => peer.stop())
/**
 * Counts from the start of the test's own peer, so a later expectation in the same test includes
 * the earlier renewals.
 */
const renewals = () => peer.received('POST /api/v1/auth/refresh').length

test('ten requests that meet a refused or nearly expired token ask for one renewal', async () => {
  // Each request creates its own client, so a single renewal proves that clients share it through
  // the key of their store.
  const tenRequests = () =>
    Promise.all(Array.from({ length: 10 }, async () => (await bookOrbitClient(serverUuid)).user()))
  // Only the peer changes here. The stored session doesn't know that its token is refused, so the
  // renewal follows a 401 answer.
  peer.tokens.expire()
  await tenRequests()
  expect(renewals()).toBe(1)
  // 10 seconds are less than the 30 that the client wants to have left, so this renewal comes
  // before the request is sent.
  await client.store.save({
    ...(await client.session()),
    accessTokenExpiresAt: new Date(Date.now() + 10_000).toISOString(),
  })
  await tenRequests()
  expect(renewals()).toBe(2)

  // Without a usable refresh token there is nothing to renew with, and the 401 reaches the caller.
  peer.tokens.expire()
  peer.refreshTokens.expire()
  await expect(client.user()).rejects.toMatchObject({ status: 401 })
})

test('a renewal that ends after a sign-out stores nothing', async () => {
  const { promise: until, resolve } = Promise.withResolvers<void>()
  peer.fail('POST /api/v1/auth/refresh', { until })
  const renewal = client.refresh(await client.session())
  // Waits until the renewal has reached the peer. If the session were cleared sooner, refresh
  // would already stop at its first look at the store, with another message.
  await expect.poll(renewals).toBe(1)
  await client.store.clear()
  resolve()
  await expect(renewal).rejects.toThrow('was signed out')
  expect(await client.store.load()).toBeNull()
})

test('a proxy that asks for a sign-in is named, and doesn’t get the token', async () => {
  // Redirects each GET below /api, as a proxy does that wants its own sign-in first.
  peer.fail('GET /api/*any', { reply: redirect(`${peer.url}/login`) })
  await expect(client.user()).rejects.toMatchObject({
    failureCode: 'unreachable',
    message: expect.stringContaining('proxy'),
  })
  // The redirect wasn't followed, so no request, with or without the token, arrived at the sign-in
  // page.
  expect(peer.received('/login')).toEqual([])
})

test('another account is refused and signed out again; an unreadable session is replaced', async () => {
  const session = await client.session()
  // The peer now answers sign-ins as user 2, while the stored session belongs to another user.
  peer.state.user.id = 2
  await expect(client.login('other', ORBIT_PASSWORD)).rejects.toThrow('a different BookOrbit account')
  // The session that the peer has just opened for user 2 is ended there, and the stored one stays
  // as it was.
  expect(peer.received('POST /api/v1/auth/logout')).toHaveLength(1)
  expect(await client.session()).toEqual(session)
  // A session that can't be read has no account to compare with, so the same sign-in now succeeds.
  await secureStore.write(client.store.key, '{broken')
  await client.login('other', ORBIT_PASSWORD)
  expect((await client.session()).userId).toBe(2)
})

test('the session follows the server only to an address that somebody gave it here', async () => {
  // The server's record moves, but the session still names the old address. A new connection alone
  // must not carry the token along.
  await updateServer(serverUuid, { baseUrl: 'https://elsewhere.invalid' })
  // As a restored backup could add
  await createServerConnection({ serverUuid, url: 'https://elsewhere.invalid/' })
  await expect((await bookOrbitClient(serverUuid)).accessToken()).rejects.toThrow(
    'this BookOrbit address again',
  )
  await allowLoginAt(serverUuid, ['https://elsewhere.invalid/'])
  // The peer accepts the token, so the old session itself was carried over. No new sign-in took
  // place.
  expect(peer.tokens.accepts(await (await bookOrbitClient(serverUuid)).accessToken())).toBe(true)
})

test('a server that is added again by another address stays one, and another server is a second', async () => {
  // Both servers have a book with id 1, so only something else, such as the title, can tell the
  // two apart.
  const other = await startBookOrbit([{ id: 1, title: 'Tide', files: [] }])
  onTestFinished(() => other.stop())
  peer.state.books.push({ id: 1, title: 'Salt', files: [] })
  await syncBookOrbit(serverUuid)
  const add = (baseUrl: string) =>
    addServer(
      { provider: 'bookorbit_manual', baseUrl, username: 'reader', password: ORBIT_PASSWORD },
      store.dispatch,
    )
  // Both names lead to the same peer, but they differ as text.
  const elsewhere = peer.url.replace('127.0.0.1', 'localhost')
  expect(await add(elsewhere)).toBe(serverUuid)
  expect(await getServer(serverUuid)).toMatchObject({ baseUrl: elsewhere, name: 'Orbit' })
  // Its books have the same numbers
  expect(await add(other.url)).not.toBe(serverUuid)
})

test('a provider that knows the server by another address is not shown, but that address is asked for', async () => {
  addSingleSignOn(peer)
  // The providers are read through the address that the identity provider knows, and then used
  // with the other one.
  const { providers } = await client.loginOptions()
  // The same server, by a name that its identity provider doesn't know
  const elsewhere = new BookOrbitClient(peer.url.replace('127.0.0.1', 'localhost'), client.store)
  await expect(signInWithBookOrbitSso(elsewhere, providers[0]!)).rejects.toThrow(
    'the one that you open it with in a browser',
  )
})

test.each([
  [json({ message: ['too long', 'x'] }, 400), 'BookOrbit refused the request (400): too long'],
  [
    { status: 502, body: '<html>' },
    /^127\.0\.0\.1:\d+ answered, but couldn't reach BookOrbit behind it \(502\)/,
  ],
  [json({}, 404), 'too old'],
  [json({ passwordLoginEnabled: false }), 'single sign-on only'],
])('a sign-in explains its failure: %#', async (reply, message) => {
  // No options are passed to login, so it asks for them first, and each of these answers stops it
  // before the password is sent.
  peer.fail('GET /api/v1/auth/login-options', { reply })
  await expect(client.login('reader', ORBIT_PASSWORD)).rejects.toThrow(message)
})

/**
 * The least that a listed book needs for the first page to be accepted.
 */
const item = (id: number) => ({ id, authors: [], files: [], addedAt: '' })
// The first page lists book 1 of 2. In order, the second one changes the total to 3, repeats book
// 1, is empty with one book still to come, calls itself page 0 instead of 1, and has a text as an
// id.
test.each([
  [{ items: [item(2)], total: 3, page: 1 }, 'catalog changed'],
  [{ items: [item(1)], total: 2, page: 1 }, 'catalog changed'],
  [{ items: [], total: 2, page: 1 }, 'incomplete catalog'],
  [{ items: [item(2)], total: 2, page: 0 }, 'invalid catalog pagination'],
  [{ items: [{ ...item(2), id: '2' }], total: 2, page: 1 }, 'invalid identifier'],
])('a catalogue with a bad second page fails: %#', async (second, message) => {
  const pages: object[] = [{ items: [item(1)], total: 2, page: 0 }, second]
  peer.api('POST /libraries/1/books', () => json(pages.shift()))
  // The first page is yielded before the second one fails, so the whole generator has to be read
  // to see the error.
  await expect(Array.fromAsync(client.books(1))).rejects.toThrow(message)
})

// A slash at the end of the path makes no difference, but another port is another address and
// gives null, so the window isn't finished yet.
test.each([
  ['https://o.test/oauth2-callback/?code=c&state=s', { kind: 'code', code: 'c', state: 's' }],
  ['https://o.test:8443/oauth2-callback?code=c&state=s', null],
  ['https://o.test/oauth2-callback?error=bad', { kind: 'error', message: 'Sign-in failed (bad).' }],
  ['https://o.test/oauth2-callback?code=c', { kind: 'error', message: 'Sign-in did not return a code.' }],
])('the sign-in window at %s', (address, callback) => {
  expect(readOidcCallback(address, 'https://o.test/oauth2-callback')).toEqual(callback)
})
