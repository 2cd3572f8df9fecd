import { beforeAll, expect, test } from 'vitest'
import '../../../test/device.ts'

let shares: typeof import('./share-links.ts')
let links: typeof import('./system-links.ts')
let dead: typeof import('./dead-routes.ts')
beforeAll(async () => {
  shares = await import('./share-links.ts')
  links = await import('./system-links.ts')
  dead = await import('./dead-routes.ts')
})
const encode = (value: unknown) => `v1.${Buffer.from(JSON.stringify(value)).toString('base64url')}`

test('a shared book comes back as it went, whatever it is called, with the id of a linked copy', () => {
  const book = { title: 'Les Misérables 悲惨世界 🎩', authors: [{ name: 'Victor Hugo' }] }
  const imported = { serverBookUuid: null, opdsEntryId: null }
  const sources = [imported, { ...imported, opdsEntryId: 'urn:1' }]
  const link = shares.buildBookShareLink({ ...book, ...imported, sources })
  expect(link).toMatch(/\/s\/book#v1\.[\w-]+$/)
  expect(shares.decodeSharePayload(link.split('#')[1]!)).toEqual({
    k: 'b',
    t: book.title,
    a: 'Victor Hugo',
    o: 'urn:1',
  })
})

test.each([
  ['http://books.home/api/opds/9f1c2e7ab03d4c55', 'http://books.home/api/opds/'],
  ['https://books.home/opds?library=3&apiKey=short', 'https://books.home/opds'],
  ['https://books.home/opds?library=3', 'https://books.home/opds?library=3'],
])('of the catalog %s, %s is shared', (baseUrl, shared) => {
  const link = shares.buildServerShareLink({ provider: 'opds_manual', baseUrl, name: 'Attic' })
  expect(shares.decodeSharePayload(link.split('#')[1]!)).toEqual({
    k: 's',
    p: 'opds_manual',
    u: shared,
    n: 'Attic',
  })
})

test('of a payload, only what is whole and known counts', () => {
  const { decodeSharePayload } = shares
  expect(decodeSharePayload('#' + encode({ k: 'b', t: 'Emma', a: '', x: 1 }))).toEqual({ k: 'b', t: 'Emma' })
  const broken = [
    encode({ k: 'b', t: '' }),
    encode({ k: 's', p: 'plex' }),
    encode({ k: 'x', t: 'Emma' }),
    encode(null),
    encode({ k: 'b', t: 'Emma' }) + '==',
    encode({ k: 'b', t: 'Emma' }).slice(3),
    'v1._w',
    'v1.',
    '',
  ]
  expect(broken.map(decodeSharePayload)).toEqual(broken.map(() => null))
})

test('every address that the system hands over finds its page', () => {
  const host = new URL(shares.SHARE_ORIGIN).host
  const book = encode({ k: 'b', t: 'Salt & Ember', a: 'Ñ' })
  const server = encode({ k: 's', p: 'opds_manual', u: 'https://x/y?z=1' })
  const cases: [path: string, opens: string][] = [
    [`https://www.${host}/s/book/#${book}`, '/share?title=Salt%20%26%20Ember&author=%C3%91'],
    [
      `http://${host}/s/server?x=1#${server}`,
      '/add-server?provider=opds_manual&url=https%3A%2F%2Fx%2Fy%3Fz%3D1',
    ],
    [`https://${host}/s/server#${book}`, '/share?title=Salt%20%26%20Ember&author=%C3%91'],
    [`https://${host}/s/book`, '/share'],
    [`https://${host}/s/server#nonsense`, '/add-server'],
    [`https://${host}/S/BOOK#${book}`, `https://${host}/S/BOOK#${book}`],
    ['dididevidozur://oauth/hardcover?code=1', ''],
    ['dididevidozur://plex/auth', ''],
    [`https://${host}/plex/auth/?a=b`, ''],
    ['/home/me/Emma.EPUB', '/import-file?url=%2Fhome%2Fme%2FEmma.EPUB'],
    ['/home/me/Emma.epub?x', '/home/me/Emma.epub?x'],
    ['/stats', '/stats'],
  ]
  for (const [path, opens] of cases)
    expect(links.redirectSystemPath({ path, initial: true }), path).toBe(opens)
})

test('only what came as a file may be imported', async () => {
  const { openedContentUrls } = await import('#app/features/import/opened-files.ts')
  const paths = ['/home/me/Emma 1.epub', 'dididevidozur:///home/me/Persuasion.epub']
  const imports = paths.map((path) => links.redirectSystemPath({ path, initial: false }))
  expect(imports.every((page) => page.startsWith('/import-file?url='))).toBe(true)
  expect(paths.map(openedContentUrls.exactFor)).toEqual([paths[0], undefined])
})

test('a file that comes twice is imported once', () => {
  const path = 'content://picked/1/Emma'
  const opened = `/import-file?url=${encodeURIComponent(path)}`
  const twice = [false, false].map((initial) => links.redirectSystemPath({ path, initial }))
  expect([...twice, links.redirectSystemPath({ path, initial: true })]).toEqual([opened, '', '/'])
})

test('a dead address is reported without ids, and leads home once', () => {
  expect(dead.deadRouteLabel('/home/book/1234/extra/?a=b')).toBe('/home/book/[id]/extra')
  expect(dead.deadRouteLabel('//')).toBe('/')
  expect([0, 2999, 3000].map(dead.claimDeadRouteRedirect)).toEqual([true, false, true])
})
