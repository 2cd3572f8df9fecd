import { afterAll, describe, expect, test } from 'vitest'
import { json, redirect, type Reply, SIGN_IN_PAGE, startTestServer } from '../../../test/servers/base.ts'
import { bookEntry, feedXml, startOpds, xml } from '../../../test/servers/opds.ts'
import { buildSearchUrl, loginFor } from './addresses.ts'
import { OPDS_NO_FEED_FOUND_MESSAGE } from './errors.ts'
import { fetchOpdsFeed } from './fetch-feed.ts'
import { discoverOpdsFeeds } from './indexing/discovery.ts'
import { indexableBooks } from './indexing/remote-books.ts'
import { isSupportedAcquisition, otherFormatsNote } from './link-formats.ts'
import { deliveryPlan, type IndirectAcquisition } from './loan-links.ts'
import { borrowLoan } from './loans.ts'
import { fetchOpenSearchTemplate } from './open-search.ts'
import { resolveOpdsCatalog } from './resolve-catalog.ts'

const basicAuth = { username: 'reader', password: 'secret' }
const [catalog, site] = await Promise.all([startOpds(['Salt & Ember']), startTestServer()])
afterAll(() => Promise.all([catalog.stop(), site.stop()]))

function serve(reply: Reply): string {
  site.route('GET /page', () => reply)
  return `${site.url}/page`
}
const read = (content: string) => fetchOpdsFeed({ url: serve(xml(feedXml('Feed', content))) })
const link = (rel: string, type: string, href: string, rest = '') =>
  `<link rel="http://opds-spec.org/acquisition${rel}" type="${type}" href="${href}" ${rest}/>`
const entry = (id: string, title: string, content: string) =>
  `<entry><id>${id}</id><title>${title}</title>${content}</entry>`
const EPUB = 'application/epub+zip'

describe('feeds', () => {
  test('repeated entries become one book, with its text decoded and its links resolved', async () => {
    const feed = await read(
      '<link rel="next" href="b"/><link rel="next" href="c?x=1&amp;amp;y=2"/>' +
        entry(
          'x:1:epub',
          'Tom &amp;amp; J&amp;#xE9;r&amp;#99999999;',
          `<dc:title>Other</dc:title><dc:issued>1999</dc:issued>${link('', EPUB, '/1')}${link('/open-access', EPUB, '/1', 'length="1024"')}`,
        ) +
        entry('x:1:PDF', 'Tom', link('', 'application/pdf', '/1.pdf', 'length="-5"')) +
        entry('2', 'Two', link('', EPUB, '/2')) +
        entry('2', 'Continue reading from: Two', link('', EPUB, '/2')) +
        entry('3', '', link('', EPUB, '/3')),
    )
    expect(feed).toMatchObject({
      kind: 'acquisition',
      nextHref: `${site.url}/c?x=1&y=2`,
      entries: [
        {
          title: 'Tom & Jér&#99999999;',
          dcMetadata: { issued: '1999' },
          acquisitionLinks: [
            { href: `${site.url}/1`, rel: 'open-access', sizeBytes: 1024 },
            { sizeBytes: null },
          ],
        },
        { title: 'Two' },
      ],
    })
  })

  test('a section may be linked as a plain Atom feed', async () => {
    const feed = await read(entry('1', 'Classics', '<link type="application/atom+xml" href="/classics"/>'))
    expect(feed).toMatchObject({ kind: 'navigation', entries: [{ href: `${site.url}/classics` }] })
  })

  test('a section is linked in any of the ways that OPDS knows, also to its newest and popular books', async () => {
    const type = 'type="application/atom+xml;profile=opds-catalog;kind=acquisition"'
    const feed = await read(
      entry('1', 'New', `<link rel="http://opds-spec.org/sort/new" ${type} href="/new"/>`) +
        entry('2', 'Top', `<link rel="http://opds-spec.org/sort/popular" ${type} href="/top"/>`) +
        entry('3', 'Two', `<link rel="alternate" ${type} href="/two"/><link rel="subsection" href="/sub"/>`) +
        entry('4', 'Self', `<link rel="self" ${type} href="/self"/>`) +
        entry(
          '5',
          'Entry',
          '<link type="application/atom+xml;type=entry;profile=opds-catalog" href="/entry"/>',
        ),
    )
    expect(feed.entries.map((section) => 'href' in section && section.href)).toEqual(
      ['/new', '/top', '/sub'].map((path) => site.url + path),
    )
  })

  test('two editions with one title are two books, and the files of one are one', async () => {
    const PDF = 'application/pdf'
    const dune = (id: string, ...files: [type: string, href: string][]) =>
      entry(id, 'Dune', files.map(([type, href]) => link('', type, href)).join(''))
    const feed = await read(
      dune('a', [EPUB, '/1']) +
        dune('b', [PDF, '/1.pdf']) +
        dune('c', [EPUB, '/2']) +
        dune('d', [PDF, '/2.pdf']),
    )
    expect(feed.entries).toMatchObject([
      { id: 'a', acquisitionLinks: [{ href: `${site.url}/1` }, { href: `${site.url}/1.pdf` }] },
      { id: 'c', acquisitionLinks: [{ href: `${site.url}/2` }, { href: `${site.url}/2.pdf` }] },
    ])
  })

  test('after a redirect, links are relative to the new address', async () => {
    site.route('GET /cat', () => redirect(`${site.url}/cat/`))
    site.route('GET /cat/', () =>
      xml(feedXml('Cat', entry('1', 'All', '<link rel="subsection" href="all.xml"/>'))),
    )
    const { entries } = await fetchOpdsFeed({ url: `${site.url}/cat` })
    expect(entries).toMatchObject([{ href: `${site.url}/cat/all.xml` }])
  })

  test.each([
    ['windows-1251', 'application/atom+xml; charset=utf-8', 'cde0', 'На'],
    ['utf-8', 'application/atom+xml', 'd09dd0b0', 'На'],
    [null, 'application/atom+xml;charset=ISO-8859-1', 'c96c', 'Él'],
  ])('a feed in %s, sent as %s, is readable', async (encoding, type, title, expected) => {
    const declaration = encoding ? `<?xml version="1.0" encoding="${encoding}"?>` : ''
    const [before = '', after = ''] = feedXml('#', '')
      .replace(/^<\?xml.*\n/, declaration)
      .split('#')
    const body = Buffer.concat([Buffer.from(before), Buffer.from(title, 'hex'), Buffer.from(after)])
    const feed = await fetchOpdsFeed({ url: serve({ headers: { 'content-type': type }, body }) })
    expect(feed.title).toBe(expected)
  })

  test('only a page on the catalog’s own host gets the login, also when it moved to https', () => {
    const gets = (url: string, catalogUrl: string) => !!loginFor(url, catalogUrl, basicAuth)
    expect(gets('https://books.test/opds/new', 'http://books.test/opds')).toBe(true)
    expect(gets('http://books.test/opds/new', 'https://books.test/opds')).toBe(false)
    expect(gets('https://books.test:8443/opds', 'http://books.test/opds')).toBe(false)
    expect(gets('https://other.test/opds', 'http://books.test/opds')).toBe(false)
  })

  const whole = feedXml('Feed', bookEntry('One') + bookEntry('Two'))
  test.for<[string, Reply, object]>([
    ['a web page', SIGN_IN_PAGE, { name: 'OpdsNotAFeedError', failure: 'parse' }],
    [
      'cut off between entries',
      xml(whole.replace('</feed>', '')),
      { message: expect.stringContaining("unclosed tag 'feed'") },
    ],
    ['cut off inside a tag', xml(whole.slice(0, -30)), { failure: 'parse' }],
    ['empty', xml(' '), { message: 'XML parse failed: XML string cannot be empty' }],
    ['other XML', xml('<?xml version="1.0"?><rss/>'), { message: 'XML parse failed: Invalid feed format' }],
    [
      'nested without end',
      xml(feedXml('Deep', '<a>'.repeat(1e5) + '</a>'.repeat(1e5))),
      { failure: 'parse' },
    ],
    ['refused', { status: 403 }, { message: 'HTTP 403: Forbidden', statusCode: 403, failure: 'http' }],
  ])('an answer that is %s is a failure', async ([, reply, error]) => {
    await expect(fetchOpdsFeed({ url: serve(reply) })).rejects.toMatchObject(error)
  })

  test('a server that falls silent mid-page is given up', async () => {
    site.fail('GET /page', { stallAfter: 50, times: 1 })
    await expect(fetchOpdsFeed({ url: serve(xml(whole)), timeoutMs: 200 })).rejects.toThrow('timed out')
  })

  test('entities that a feed defines are not expanded', async () => {
    const entities = Array.from(
      { length: 12 },
      (_, n) => `<!ENTITY e${n + 1} "${`&e${n};`.repeat(10)}">`,
    ).join('')
    const bomb = feedXml('&e12;', '').replace('<feed', `<!DOCTYPE feed [<!ENTITY e0 "ha">${entities}]><feed`)
    expect((await fetchOpdsFeed({ url: serve(xml(bomb)) })).title).toBe('&e12;')
  })

  test.for([
    ['application/octet-stream', '/book.EPUB?token=1', true],
    ['application/octet-stream', '/get?name=book.epub', false],
    ['application/x-kobo', '/1', true],
    ['application/pdf', '/book.epub', false],
    ['application/audiobook+zip', '/1', true],
    ['application/audiobook+json', '/1', false],
    ['application/audiobook+lcp', '/1', false],
    ['application/vnd.comicbook+zip', '/1.cbz', false],
    ['', '/1.cbz', false],
  ] as const)('%s at %s can be opened: %s', ([type, href, expected]) => {
    expect(isSupportedAcquisition({ type, href })).toBe(expected)
  })
  test.each([
    [[EPUB], undefined],
    [[EPUB, 'application/pdf'], "Also available as PDF, which Lectern Voduro can't open yet."],
    [['audio/mpeg'], 'To listen to the MP3, download it in a browser and import the file.'],
    [
      ['audio/mpeg', 'application/pdf', 'audio/mp4'],
      "Lectern Voduro can't open PDF files yet. To listen to the MP3 or M4B, download it in a browser and import the file.",
    ],
  ])('a book as %j has the note: %s', (types, note) => {
    expect(otherFormatsNote(types.map((type) => ({ type, href: '/1' })))).toBe(note)
  })
  test('a shop sells one book and gives another away: its samples are no books', async () => {
    const links = (...rels: string[]) =>
      rels
        .map(
          (rel) => `<link rel="http://opds-spec.org/acquisition${rel}" type="${EPUB}" href="/file${rel}"/>`,
        )
        .join('')
    const page = feedXml(
      'Shop',
      bookEntry('Sold', links('/buy', '/sample')) + bookEntry('Free', links('/sample', '')),
    )
    const feed = await fetchOpdsFeed({ url: serve(xml(page)) })
    if (feed.kind !== 'acquisition') throw new Error('Not a list of books')
    expect(indexableBooks(feed.entries)).toMatchObject([
      { title: 'Free', formats: [{ sourceUrl: `${site.url}/file` }] },
    ])
  })
})

describe('finding the feed', () => {
  test("a server's home page leads to its feed; a wrong password stops the search", async () => {
    expect((await resolveOpdsCatalog(catalog.url, { basicAuth })).url).toBe(`${catalog.url}/opds`)
    await expect(resolveOpdsCatalog(catalog.url)).rejects.toMatchObject({ statusCode: 401 })
    await expect(resolveOpdsCatalog(serve(SIGN_IN_PAGE))).rejects.toThrow(OPDS_NO_FEED_FOUND_MESSAGE)
  })
  test('an address that names a feed is never replaced by another', async () => {
    site.requests.length = 0
    site.route('GET /opds/new.xml', () => ({ status: 404 }))
    site.route('GET /opds', () => xml(feedXml('All', '')))
    site.route('GET /opds2.json', () => json({ metadata: { title: 'Two' }, navigation: [] }))
    await expect(resolveOpdsCatalog(`${site.url}/opds/new.xml`)).rejects.toThrow(OPDS_NO_FEED_FOUND_MESSAGE)
    await expect(resolveOpdsCatalog(`${site.url}/opds2.json`)).rejects.toThrow('speaks OPDS 2')
    expect(site.received('GET /opds')).toEqual([])
  })
  test('a feed announced on another host gets no password', async () => {
    const body = `<html><LINK type='application/atom+xml;profile=opds-catalog' href="${catalog.url}/opds?a&amp;b">`
    await expect(resolveOpdsCatalog(serve({ body }), { basicAuth })).rejects.toMatchObject({
      url: `${catalog.url}/opds?a&b`,
    })
    expect(catalog.requests.at(-1)!.headers.authorization).toBeUndefined()
  })
})

test.each([
  ['Alphabetical Books', '/opds/books', 'Recently added Books', '/opds/new'],
  ['Alphabetische Bücher', '/opds/books', 'Hinzugefügt', '/opds/new'],
  [
    'По названию',
    '/opds/navcatalog/4f7469746c65?library_id=lib',
    'Сначала',
    '/opds/navcatalog/4f6e6577657374',
  ],
  ['Tous les livres', '/feed.php?page=4', 'Ajouts récents', '/feed.php?page=10'],
  ['모든 책', '/feed.php?page=4&vl=1', '최근', '/feed.php?page=10&vl=1'],
])(
  'the sections "%s" at %s and "%s" at %s are found for the index',
  async (all, allHref, recent, recentHref) => {
    const section = (title: string, href: string) =>
      entry(href, title, `<link type="application/atom+xml;profile=opds-catalog" href="${href}"/>`)
    site.route('GET /root', () =>
      xml(
        feedXml(
          'Root',
          section('Авторы', '/opds/author') +
            section('Hot', '/opds/hot') +
            section(recent, recentHref) +
            section(all, allHref),
        ),
      ),
    )
    site.route(`GET ${allHref.split('?')[0]}`, () => xml(feedXml('All', bookEntry('One'))))
    expect(await discoverOpdsFeeds(`${site.url}/root`)).toEqual({
      fullUrl: site.url + allHref,
      deltaUrl: site.url + recentHref,
    })
  },
)

describe('search', () => {
  test('by a link that is itself the template', async () => {
    const { searchTemplate } = await fetchOpdsFeed({ url: `${catalog.url}/opds`, basicAuth })
    const found = await fetchOpdsFeed({ url: buildSearchUrl(searchTemplate!, 'salt & e'), basicAuth })
    expect(found.entries).toMatchObject([{ title: 'Salt & Ember' }])
  })
  test('by a description whose first address is a web page', async () => {
    const description = `<OpenSearchDescription><Url type="text/html" template="/web?q={searchTerms}"/>
      <Url type="application/atom+xml" template="find/{searchTerms}?n={count}&amp;p={startPage?}&amp;x={custom?}"/></OpenSearchDescription>`
    const template = await fetchOpenSearchTemplate({ url: serve(xml(description)) })
    expect(buildSearchUrl(template, 'a&b')).toBe(`${site.url}/find/a%26b?n=50&p=1&x=`)
  })
})

describe('loans', () => {
  const chain = (type: string, ...inner: string[]): IndirectAcquisition => ({
    type,
    children: inner.length ? [chain(inner[0]!, ...inner.slice(1))] : [],
  })
  const LCP = 'application/vnd.readium.lcp.license.v1.0+json'
  test.for<[IndirectAcquisition[], object]>([
    [
      [chain(LCP, EPUB), chain('application/audiobook+zip'), chain(EPUB)],
      { kind: 'direct', content: 'ebook' },
    ],
    [[chain('application/vnd.adobe.adept+xml', EPUB), chain(LCP, EPUB)], { kind: 'lcp' }],
    [[chain('vnd.adobe/adept+xml', EPUB), chain('application/pdf')], { reason: 'adobe-drm' }],
    [[chain('application/audiobook+json')], { reason: 'streaming-audiobook' }],
    [[], { reason: 'format' }],
  ])('the best way of delivery is chosen (%#)', ([indirect, plan]) => {
    expect(deliveryPlan({ rel: 'borrow', href: '/', type: '', templated: false, indirect })).toMatchObject(
      plan,
    )
  })

  test('a borrow may be answered with a hold', async () => {
    const reserved =
      '<link rel="http://opds-spec.org/acquisition/borrow" href="/b"><opds:availability status="reserved"/><opds:holds position="3"/></link>'
    expect(await borrowLoan(serve(xml(bookEntry('One', reserved))), basicAuth)).toMatchObject({
      kind: 'hold',
      ready: false,
      position: 3,
    })
  })
  test.for<[Reply, string]>([
    [json({ title: 'Loan limit reached.', detail: ' Too many. ' }, 403), 'Loan limit reached: Too many.'],
    [{ ...SIGN_IN_PAGE, status: 500 }, 'The library answered HTTP 500.'],
    [{ status: 401 }, "The library didn't accept this card and PIN."],
    [xml(bookEntry('One')), "The library answered without the book's loan details."],
  ])('a refused borrow says why (%#)', async ([reply, message]) => {
    await expect(borrowLoan(serve(reply), basicAuth)).rejects.toThrow(message)
  })
})
