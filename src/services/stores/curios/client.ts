import { decode } from 'turbo-stream'
import { isRecord } from '#app/lib/json/is-record.ts'
import { recordOf } from '#app/lib/json/loose-json.ts'
import { isCuriosDownload, itemDataPath, libraryDataPath } from './addresses.ts'
import type { FetchText } from './bridge.ts'

export type CuriosBook = {
  id: string
  title: string
  author: string | null
  coverUrl: string | null
  format: string | null
}
export type CuriosAsset = { url: string; name: string | null; extension: string | null; sortOrder: number }
export type CuriosWebClient = ReturnType<typeof createCuriosClient>

const MAX_LIBRARY_PAGES = 50

class CuriosApiError extends Error {
  override name = 'CuriosApiError'
  readonly status: number | null
  readonly kind: 'network' | 'auth' | 'response'
  constructor(message: string, status: number | null, kind: CuriosApiError['kind']) {
    super(message)
    this.status = status
    this.kind = kind
  }
}
export const failureKind = (error: unknown) => (error instanceof CuriosApiError ? error.kind : undefined)

/** Decodes the route data of the store's web framework. Returns undefined for any other text. */
async function decodeTurboStream(text: string): Promise<unknown> {
  try {
    // Values of the framework's own types, such as a redirect, aren't needed
    const { value, done } = await decode(new Response(text).body!, { plugins: [() => ({ value: null })] })
    done.catch(() => {})
    return value
  } catch {
    return undefined
  }
}

const textOf = (value: unknown): string | null =>
  typeof value === 'string' ? value.trim() || null : Number.isFinite(value) ? String(value) : null
const routeData = (data: unknown) =>
  Object.values(recordOf(data)).map((route) => recordOf(recordOf(route).data))
const loggedInFlag = (data: unknown) => recordOf(recordOf(recordOf(data).root).data).isLoggedIn

const findLibraryPage = (data: unknown) =>
  routeData(data)
    .flatMap((route) => Object.values(route).map(recordOf))
    .find(({ items }) => Array.isArray(items))

function parseLibraryPage(data: unknown): { books: CuriosBook[]; nextCursor: string | null } {
  const { items, nextCursor } = findLibraryPage(data) ?? {}
  const books = (Array.isArray(items) ? items : []).map(recordOf).flatMap((item) => {
    const id = textOf(item.id)
    const title = textOf(item.title) ?? textOf(item.projectTitle)
    const cover = textOf(item.coverUrl)
    if (!id || !title || !itemDataPath(id)) return []
    return {
      id,
      title,
      author: textOf(item.byline),
      coverUrl: cover?.startsWith('https://') ? cover : null,
      format: textOf(item.format),
    }
  })
  return { books, nextCursor: textOf(nextCursor) }
}

function parseItemAssets(data: unknown): CuriosAsset[] {
  const assets: unknown[] | undefined = routeData(data)
    .map((route) => (isRecord(route.item) ? route.item : route).assets)
    .find(Array.isArray)
  return (assets ?? []).map(recordOf).flatMap(({ sortOrder, ...asset }, position) => {
    const url = textOf(asset.downloadUrl) ?? textOf(asset.url)
    if (!url || !isCuriosDownload(url)) return []
    return {
      url,
      name: textOf(asset.label),
      extension: textOf(asset.fileExtension)?.toLowerCase() ?? null,
      sortOrder: Number.isFinite(sortOrder) ? Number(sortOrder) : position,
    }
  })
}

/** Every failure is a `CuriosApiError`. */
export function createCuriosClient(fetchText: FetchText) {
  async function get(path: string | null): Promise<unknown> {
    if (!path) throw new CuriosApiError('Not a Curios library route', null, 'response')
    const { status, text } = await fetchText(path).catch(() => ({ status: 0, text: '' }))
    if (!status) throw new CuriosApiError("Curios couldn't be reached", null, 'network')
    const data = await decodeTurboStream(text)
    if ([202, 401, 403].includes(status) || 'redirect' in recordOf(data) || loggedInFlag(data) === false)
      throw new CuriosApiError('Sign in to Curios again', status, 'auth')
    if (status < 200 || status > 299)
      throw new CuriosApiError(`Curios answered ${status}`, status, 'response')
    if (data === undefined)
      throw new CuriosApiError("Curios didn't answer with library data", status, 'response')
    return data
  }

  return {
    async isSignedIn(): Promise<boolean> {
      const data = await get(libraryDataPath()).catch((error: unknown) => {
        if (failureKind(error) !== 'auth') throw error
      })
      return loggedInFlag(data) === true || !!findLibraryPage(data)
    },
    async ownedBooks(): Promise<CuriosBook[]> {
      const owned = new Map<string, CuriosBook>()
      let cursor: string | null = null
      for (let page = 0; page < MAX_LIBRARY_PAGES; page++) {
        const { books, nextCursor } = parseLibraryPage(await get(libraryDataPath(cursor)))
        for (const book of books) if (!owned.has(book.id)) owned.set(book.id, book)
        if (!nextCursor || nextCursor === cursor) break
        cursor = nextCursor
      }
      return [...owned.values()]
    },
    bookAssets: async (id: string): Promise<CuriosAsset[]> => parseItemAssets(await get(itemDataPath(id))),
  }
}
