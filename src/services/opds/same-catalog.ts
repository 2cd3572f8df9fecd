import { once } from 'es-toolkit/function'
import type { Credentials } from '#app/core/http-authentication.ts'
import { db } from '#app/database/handles.ts'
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

/** Returns the path of each file of the catalog's newest books, after the book's id. */
async function readNewestFiles(catalogUrl: string, basicAuth?: Credentials): Promise<string[]> {
  const { deltaUrl, fullUrl } = await discoverOpdsFeeds(catalogUrl, basicAuth)
  const url = deltaUrl ?? fullUrl
  if (!url) return []
  const page = await fetchOpdsFeed({ url, catalogUrl, basicAuth: loginFor(url, catalogUrl, basicAuth) })
  const books = page.kind === 'acquisition' ? indexableBooks(page.entries) : []
  return books.flatMap(({ remoteId, formats }) =>
    formats.map(({ sourceUrl }) => `${remoteId} ${pathOf(sourceUrl)}`),
  )
}

/**
 * Returns a function that tells whether a server is the catalog at this address, under another host name. Catalogs have
 * no id of their own, but two that have the same book at the same path can replace each other.
 */
export function sameCatalogTest(catalogUrl: string, basicAuth?: Credentials) {
  const readFiles = once(() => readNewestFiles(catalogUrl, basicAuth).catch((): string[] => []))
  return async ({ uuid, baseUrl }: Server): Promise<boolean> => {
    if (pathOf(baseUrl) !== pathOf(catalogUrl)) return false
    const files = await readFiles()
    const ids = files.map((file) => file.slice(0, file.lastIndexOf(' ')))
    const known = await db
      .selectFrom('book')
      .leftJoin('ebook', 'ebook.bookUuid', 'book.uuid')
      .leftJoin('audiobook', 'audiobook.bookUuid', 'book.uuid')
      .select(['opdsEntryId', 'ebook.sourceUrl as ebook', 'audiobook.sourceUrl as audiobook'])
      .where('serverUuid', '=', uuid)
      .where('opdsEntryId', 'in', valueList(ids))
      .execute()
    return known.some(({ opdsEntryId, ebook, audiobook }) =>
      [ebook, audiobook].some((url) => url && files.includes(`${opdsEntryId} ${pathOf(url)}`)),
    )
  }
}
