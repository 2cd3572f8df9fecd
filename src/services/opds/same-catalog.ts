import { once } from 'es-toolkit/function'
import type { Credentials } from '#app/core/http-authentication.ts'
import { sourceTitle } from '#app/database/books/former-books.ts'
import { db } from '#app/database/handles.ts'
import { withoutHost } from '#app/database/links/book-keys.ts'
import type { Server } from '#app/database/servers/servers.ts'
import { valueList } from '#app/database/value-list.ts'
import { loginFor } from './addresses.ts'
import { fetchOpdsFeed } from './fetch-feed.ts'
import { discoverOpdsFeeds } from './indexing/discovery.ts'
import { indexableBooks } from './indexing/remote-books.ts'

function pathOf(url: string | null | undefined): string | null {
  const address = URL.parse(url ?? '')
  return address && address.pathname + address.search
}

type CatalogFile = { id: string; title: string; path: string | null }

/** Returns the files of the catalog's newest books. */
async function readNewestFiles(catalogUrl: string, basicAuth?: Credentials): Promise<CatalogFile[]> {
  const { deltaUrl, fullUrl } = await discoverOpdsFeeds(catalogUrl, basicAuth)
  const url = deltaUrl ?? fullUrl
  if (!url) return []
  const page = await fetchOpdsFeed({
    url,
    catalogUrl,
    namedBy: catalogUrl,
    basicAuth: loginFor(url, catalogUrl, basicAuth),
  })
  const books = page.kind === 'acquisition' ? indexableBooks(page.entries) : []
  return books.flatMap(({ remoteId: id, title, formats }) =>
    formats.map(({ sourceUrl }) => ({ id, title, path: pathOf(sourceUrl) })),
  )
}

/**
 * Returns a function that tells whether a server is the catalog at this address, under another host name. Catalogs have
 * no id of their own, but two that have the same book at the same path can replace each other. The title counts too, as
 * many catalogs only number their books.
 */
export function sameCatalogTest(catalogUrl: string, basicAuth?: Credentials) {
  const readFiles = once(() => readNewestFiles(catalogUrl, basicAuth).catch((): CatalogFile[] => []))
  return async ({ uuid, baseUrl }: Server): Promise<boolean> => {
    if (pathOf(baseUrl) !== pathOf(catalogUrl)) return false
    const files = await readFiles()
    const known = await db
      .selectFrom('book')
      .leftJoin('ebook', 'ebook.bookUuid', 'book.uuid')
      .leftJoin('audiobook', 'audiobook.bookUuid', 'book.uuid')
      .leftJoin('bookMetadataOverride as own', 'own.bookUuid', 'book.uuid')
      .select([
        'opdsEntryId',
        sourceTitle.as('title'),
        'ebook.sourceUrl as ebook',
        'audiobook.sourceUrl as audiobook',
      ])
      .where('serverUuid', '=', uuid)
      .where(sourceTitle, 'in', valueList(files.map(({ title }) => title)))
      .execute()
    return known.some((book) =>
      files.some(
        ({ id, title, path }) =>
          path !== null &&
          withoutHost(id) === withoutHost(book.opdsEntryId ?? '') &&
          title === book.title &&
          [book.ebook, book.audiobook].some((url) => pathOf(url) === path),
      ),
    )
  }
}
