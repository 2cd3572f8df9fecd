import { afterAll, expect, test } from 'vitest'
import { absSignIn } from '#app/services/audiobookshelf/auth.ts'
import { bookOrbitSignIn } from '#app/services/bookorbit/sign-in.ts'
import { SIGN_IN_PAGE, startTestServer } from '../../../test/servers/base.ts'
import { completeAddress, signInAdvice } from './server-address.ts'

const server = await startTestServer()
afterAll(() => server.stop())

test('a server at home is found without a certificate when no scheme was typed', async () => {
  const { host } = new URL(server.url)
  expect(await completeAddress(host)).toBe(`http://${host}`)
  expect(await completeAddress(`https://${host}/`)).toBe(`https://${host}`)
  expect(await completeAddress('books.example.com')).toBe('https://books.example.com')
})

test('a sign-in at an address where something else answers says so', async () => {
  const signInTo = (source: typeof absSignIn, path = '') =>
    source.connect({ uuid: 'new', baseUrl: server.url + path }, { username: 'ida', password: 'secret' }).then(
      () => 'accepted',
      (error: unknown) => signInAdvice(error, 'Test'),
    )
  const other = 'No Test server answers at this address. Check it, and add its path if it has one.'
  expect(await signInTo(absSignIn)).toBe(other)
  for (const method of ['GET', 'POST']) server.route(`${method} /portal/*path`, () => SIGN_IN_PAGE)
  expect(await signInTo(absSignIn, '/portal')).toBe(other)
  expect(await signInTo(bookOrbitSignIn, '/portal')).toBe(other)
  server.route('POST /busy/login', () => ({ status: 503 }))
  expect(await signInTo(absSignIn, '/busy')).toMatch(/^Test isn't available at the moment.*HTTP 503/)
})
