import { curiosFileHost, curiosSite } from '#app/core/build-flags.ts'
import { normalizeMimeType } from '#app/lib/files/file-extensions.ts'
import { isWebPageType } from '#app/services/stores/download-import.ts'

const ACCOUNT_SIGN_IN_HOSTS = ['appleid.apple.com', 'accounts.google.com']

export const curiosSignInUrl = () => `${curiosSite()}/authenticate?referer=/library`
export const curiosLibraryUrl = () => `${curiosSite()}/library`
export const curiosBrowseUrl = () => `${curiosSite()}/read`

export const libraryDataPath = (cursor?: string | null): string =>
  cursor ? `/library.data?cursor=${encodeURIComponent(cursor)}` : '/library.data'
export const itemDataPath = (id: string): string | null =>
  /^[\w-]{1,100}$/.test(id) ? `/library/${id}.data` : null
/** Returns whether the path may be requested with the user's cookies. */
export const isAllowedDataPath = (path: string): boolean =>
  /^\/library(\.data(\?cursor=[\w%.~-]{1,400})?|\/[\w-]{1,100}\.data)$/.test(path)

function parseWithScheme(address: string, protocol = 'https:'): URL | null {
  const url = URL.parse(address)
  return url?.protocol === protocol && !url.username && !url.password ? url : null
}

export function isCuriosPage(address: string): boolean {
  const site = new URL(curiosSite())
  const host = parseWithScheme(address, site.protocol)?.hostname
  return !!host && `.${host}`.endsWith(`.${site.hostname.replace(/^www\./, '')}`)
}

export const isSignInNavigation = (address: string): boolean =>
  isCuriosPage(address) || ACCOUNT_SIGN_IN_HOSTS.includes(parseWithScheme(address)?.hostname ?? '')

export const isLibraryPage = (address: string): boolean =>
  isCuriosPage(address) && /^\/library(\/|$)/.test(new URL(address).pathname)

export function isCuriosDownload(address: string): boolean {
  const url = parseWithScheme(address)
  return (
    isCuriosPage(address) ||
    (url?.hostname === curiosFileHost() && url.pathname.startsWith('/marketplace_private_files/'))
  )
}

/** Returns the file extension without its dot, or null when the answer doesn't seem to be a book. */
export function downloadExtension(url: string, headers: Headers): string | null {
  const type = normalizeMimeType(headers.get('content-type'))
  if (isWebPageType(type)) return null
  if (type === 'application/epub+zip') return 'epub'
  if (type === 'audio/mpeg') return 'mp3'
  const name = headers.get('content-disposition') || URL.parse(url)?.pathname || ''
  const named = /\.(epub|m4b|m4a|mp3)(["';\s]|$)/i.exec(name)?.[1]?.toLowerCase()
  return named ?? (type === 'audio/mp4' || type === 'audio/x-m4a' ? 'm4a' : null)
}
