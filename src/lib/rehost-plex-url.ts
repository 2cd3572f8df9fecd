import { withoutTrailingSlashes } from './trailing-slashes.ts'

/** The same cover or audio file at the server's new address. Addresses of anything else stay as they are. */
export function rehostPlexUrl(url: string | null, baseUrl: string | null | undefined): string | null {
  if (!url) return null
  if (!baseUrl || !/^https?:\/\/.*(\/photo\/:\/transcode\?|\/library\/parts\/)/i.test(url)) return url
  const path = url.indexOf('/', 'https://'.length)
  return path < 0 ? url : withoutTrailingSlashes(baseUrl) + url.slice(path)
}
