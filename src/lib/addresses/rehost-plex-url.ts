import { withoutTrailingSlashes } from './trailing-slashes.ts'

/** Moves the URL of a cover or audio file to the server's new address. Other URLs stay as they are. */
export function rehostPlexUrl(url: string | null, baseUrl: string | null | undefined): string | null {
  if (!url) return null
  if (!baseUrl || !/^https?:\/\/.*(\/photo\/:\/transcode\?|\/library\/parts\/)/i.test(url)) return url
  const path = url.indexOf('/', 'https://'.length)
  return path < 0 ? url : withoutTrailingSlashes(baseUrl) + url.slice(path)
}
