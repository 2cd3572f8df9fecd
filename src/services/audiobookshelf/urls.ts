import { withoutTrailingSlashes } from '#app/lib/addresses/trailing-slashes.ts'

/*
 * Builds addresses on an Audiobookshelf server. Stored ones never contain the token, because they become part of
 * positions and backups and reach other devices. Covers, the player and downloads send it as a header.
 */

export const itemPath = (itemId: string): string => `/api/items/${encodeURIComponent(itemId)}`

/** `stamp` is the item's `updatedAt`, so that a changed cover gets a new address. */
export function absCoverUrl(baseUrl: string, itemId: string, width = 400, stamp?: number): string {
  const version = stamp && Number.isFinite(stamp) && stamp > 0 ? `&v=${Math.trunc(stamp)}` : ''
  return `${withoutTrailingSlashes(baseUrl)}${itemPath(itemId)}/cover?width=${width}${version}`
}

export const absAudioFileUrl = (baseUrl: string, itemId: string, ino: string): string =>
  `${withoutTrailingSlashes(baseUrl)}${itemPath(itemId)}/file/${encodeURIComponent(ino)}`

export const absAuthorImageUrl = (baseUrl: string, authorId: string): string =>
  `${withoutTrailingSlashes(baseUrl)}/api/authors/${encodeURIComponent(authorId)}/image`

const FILE_PATH = /\/api\/items\/[^/?#]+\/file\/[^/?#]+/

/** Returns a stored audio address at the server's current address, or null if it isn't a file of an item. */
export function rehostAudioUrl(href: string, baseUrl: string): string | null {
  const path = FILE_PATH.exec(href)?.[0]
  return path ? withoutTrailingSlashes(baseUrl) + path : null
}

/** Returns the address that the player opens for a stored audio address. */
export const absStreamUrl = (href: string, baseUrl: string): string => rehostAudioUrl(href, baseUrl) ?? href

/** Returns the server address with which an audio address was stored, or null for any other href. */
export function storedBaseUrl(href = ''): string | null {
  const at = href.search(FILE_PATH)
  return at > 0 ? href.slice(0, at) : null
}

const base64Utf8 = (text: string): string =>
  btoa(Array.from(new TextEncoder().encode(text), (byte) => String.fromCharCode(byte)).join(''))

export const absFilterParam = (group: string, value: string): string => `${group}.${base64Utf8(value)}`
