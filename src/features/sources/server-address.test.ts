import { afterAll, expect, test } from 'vitest'
import { startTestServer } from '../../../test/servers/base.ts'
import { completeAddress } from './server-address.ts'

const server = await startTestServer()
afterAll(() => server.stop())

test('a server at home is found without a certificate when no scheme was typed', async () => {
  const { host } = new URL(server.url)
  expect(await completeAddress(host)).toBe(`http://${host}`)
  expect(await completeAddress(`https://${host}/`)).toBe(`https://${host}`)
  expect(await completeAddress('books.example.com')).toBe('https://books.example.com')
})
