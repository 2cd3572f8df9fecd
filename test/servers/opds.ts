import { epub } from '../epub.ts'
import { png } from '../media.ts'
import { file, json, type Reply, startTestServer, type TestRequest } from './base.ts'
import { createDigest } from './digest.ts'
import { zip } from './storyteller.ts'

const OPDS = 'http://opds-spec.org'
const CATALOG_TYPE = 'application/atom+xml;type=feed;profile=opds-catalog'
const EPUB_TYPE = 'application/epub+zip'
const TOKEN_TYPE = 'application/vnd.librarysimplified.bearer-token+json'
const NAMESPACES = `xmlns="http://www.w3.org/2005/Atom" xmlns:opds="${OPDS}/2010/catalog" xmlns:dc="http://purl.org/dc/terms/"`

export const feedXml = (title: string, content: string): string =>
  `<?xml version="1.0" encoding="utf-8"?>\n<feed ${NAMESPACES}><id>urn:feed</id><title>${title}</title>${content}</feed>`
export const xml = (body: string): Reply => ({ headers: { 'content-type': 'application/atom+xml' }, body })
const section = (title: string, href: string): string =>
  `<entry><id>${href}</id><title>${title}</title><link type="${CATALOG_TYPE}" href="${href}"/></entry>`
export const bookEntry = (
  title: string,
  // In calibre, the length is that of the file before the metadata is written into it
  links = `<link rel="${OPDS}/acquisition" type="${EPUB_TYPE}" href="/get/${encodeURIComponent(title)}" length="1000"/>`,
) =>
  `<entry ${NAMESPACES}><id>urn:book:${title}</id><title>${title}</title><author><name>Ida Lund</name></author>
<content type="xhtml"><div xmlns="http://www.w3.org/1999/xhtml"><p>A <b>salty</b> tale.</p><script>top.attacked = true</script></div></content>
<dc:date>2008-05-20T00:00:00+00:00</dc:date><link rel="${OPDS}/cover" type="image/png" href="/cover"/>${links}</entry>`

export const bookFile = (title: string): Uint8Array =>
  zip(epub({ title, pages: [{ name: 'one', title: 'One', body: `<p>Here begins ${title}.</p>` }] }))

/**
 * Starts a catalog like calibre's, with the login reader / secret and a lending library. `titles` may be changed at any
 * time; the last is the newest.
 */
export async function startOpds(titles: string[] = [], { pageSize = 2, wantsDigest = false } = {}) {
  const loans = new Set<string>()
  const search =
    '<link rel="search" type="application/atom+xml" href="/opds/search/{searchTerms}?library_id=lib"/>'

  function page(name: string, all: string[], { path, query }: TestRequest): Reply {
    const offset = Number(query.get('offset'))
    const end = offset + pageSize
    const link = (rel: string, to: number) =>
      `<link rel="${rel}" href="${path}?library_id=lib&amp;offset=${to}"/>`
    // "last" isn't the end of the "next" links
    const next = link('first', 0) + link('last', all.length - 1) + (end < all.length ? link('next', end) : '')
    return xml(
      feedXml(
        name,
        search +
          next +
          all
            .slice(offset, end)
            .map((title) => bookEntry(title))
            .join(''),
      ),
    )
  }
  function lendingEntry(title: string): string {
    const epubInside = `<opds:indirectAcquisition type="${EPUB_TYPE}"/>`
    return bookEntry(
      title,
      loans.has(title)
        ? `<link rel="${OPDS}/acquisition" type="${TOKEN_TYPE}" href="/fulfill/${title}">${epubInside}
<opds:availability status="available" until="2030-01-20T12:00:00Z"/></link>
<link rel="http://librarysimplified.org/terms/rel/revoke" href="/revoke/${title}"/>`
        : `<link rel="${OPDS}/acquisition/borrow" type="application/atom+xml;type=entry;profile=opds-catalog" href="/borrow/${title}">
<opds:indirectAcquisition type="${TOKEN_TYPE}">${epubInside}</opds:indirectAcquisition><opds:copies total="1" available="1"/></link>`,
    )
  }

  const guarded: Record<string, (request: TestRequest) => Reply> = {
    'GET /opds': () =>
      xml(
        feedXml(
          'Harbour Library',
          search +
            section('By Newest', '/opds/newest') +
            section('By Title', '/opds/titles') +
            section('Lending', '/opds/lending'),
        ),
      ),
    'GET /opds/titles': (request) => page('By Title', titles.toSorted(), request),
    'GET /opds/newest': (request) => page('By Newest', titles.toReversed(), request),
    'GET /opds/search/:terms': (request) => {
      const matches = titles.filter((title) => title.toLowerCase().includes(request.params.terms!))
      return matches.length ? page('Search', matches, request) : { status: 404, body: 'No books found' }
    },
    'GET /opds/lending': () => xml(feedXml('Lending', lendingEntry('Ledger'))),
    'GET /get/:title': (request) => file(request, bookFile(request.params.title!), EPUB_TYPE),
    'GET /cover': (request) => file(request, png(60, 90, [40, 90, 140], [200, 220, 240]), 'image/png'),
    'GET /borrow/:title': ({ params }) => {
      loans.add(params.title!)
      return xml(lendingEntry(params.title!))
    },
    'GET /revoke/:title': ({ params }) => ({ status: loans.delete(params.title!) ? 200 : 400 }),
    'GET /fulfill/:title': ({ params }) =>
      json({
        token_type: 'Bearer',
        access_token: 'loan-token',
        location: `${server.url}/lent/${params.title}`,
      }),
  }
  const server = await startTestServer({
    'GET /': () => ({
      headers: { 'content-type': 'text/html' },
      body: '<!doctype html><title>Library</title>',
    }),
    'GET /lent/:title': (request) =>
      request.bearer === 'loan-token' ? file(request, bookFile(request.params.title!)) : { status: 401 },
  })
  const basicRefusal = ({ headers }: TestRequest): Reply | undefined =>
    headers.authorization === `Basic ${btoa('reader:secret')}`
      ? undefined
      : { status: 401, headers: { 'www-authenticate': 'Basic realm="calibre"' } }
  const digest = createDigest({ username: 'reader', password: 'secret' })
  const refusalOf = (request: TestRequest) =>
    wantsDigest ? digest.refusalOf(request) : basicRefusal(request)
  for (const [pattern, handler] of Object.entries(guarded))
    server.route(pattern, (request) => refusalOf(request) ?? handler(request))
  return { ...server, titles, loans, digest }
}
export type OpdsServer = Awaited<ReturnType<typeof startOpds>>
