import type { BookFormat } from '#app/database/schema.ts'

/*
 * A Storyteller server is at the root of its origin, whatever path its base address has. For covers, see `getCoverUrl`.
 */

export const storytellerApiUrl = (baseUrl: string, path: string): string =>
  new URL(`/api/v2${path}`, baseUrl).href

/** The uuid comes from the server, and is encoded so that it can't lead to another path. */
export const bookPath = (serverBookUuid: string): string => `/books/${encodeURIComponent(serverBookUuid)}`

export const getDownloadUrl = (baseUrl: string, serverBookUuid: string, format: BookFormat): string =>
  storytellerApiUrl(baseUrl, `${bookPath(serverBookUuid)}/files?format=${format}`)

/** Returns the address of a file of the book's stream. `path` may be percent-encoded already. */
export function storytellerListenUrl(
  baseUrl: string,
  serverBookUuid: string,
  path = 'manifest.json',
): string {
  const segments = path.split('/').map((segment) => encodeURIComponent(decodeURIComponent(segment)))
  if (segments.includes('..')) throw new Error('This track lies outside its book.')
  return storytellerApiUrl(baseUrl, `${bookPath(serverBookUuid)}/listen/${segments.join('/')}`)
}
