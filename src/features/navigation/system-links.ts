import { logger } from '#app/core/logging/logger.ts'
import { openedContentGuard, openedContentUrls, openRouteGate } from '#app/features/import/opened-files.ts'
import { isDevClientLaunchUrl, markLaunchLinkArrived } from './launch-link.ts'
import { decodeSharePayload, SHARE_BOOK_PATH, SHARE_ORIGIN, SHARE_SERVER_PATH } from './share-links.ts'
import { routeTabLinkOverRoot } from './tab-navigator.ts'

const host = new URL(SHARE_ORIGIN).host.replaceAll('.', String.raw`\.`)
const web = String.raw`https?:\/\/(?:www\.)?${host}`
const end = String.raw`\/?(?:[?#].*)?$`
const universalLink = new RegExp(`^${web}(/[^?#]*)`, 'i')
const plexReturn = new RegExp(`^(?:${web}|dididevidozur:\\/)\\/plex\\/auth${end}`, 'is')
const oauthReturn = new RegExp(`^dididevidozur:\\/\\/oauth\\/[a-z\\d-]+${end}`, 'is')

/** Returns true for the address at which a Plex sign-in returns to the app. The sign-in itself handles it. */
export const isPlexAuthReturnLink = (url: string): boolean => plexReturn.test(url)
export const isOAuthReturnLink = (url: string): boolean => oauthReturn.test(url)

const query = (route: string, fields: Record<string, string | undefined>) => {
  const given = Object.entries(fields).filter(([, value]) => value)
  return `${route}?${given.map(([name, value]) => `${name}=${encodeURIComponent(value!)}`).join('&')}`
}

/** Returns the page that a share link opens, or null for any other address. */
export function redirectUniversalLink(url: string): string | null {
  const path = universalLink.exec(url)?.[1]?.replace(/\/$/, '')
  if (path !== SHARE_BOOK_PATH && path !== SHARE_SERVER_PATH) return null
  const hash = url.indexOf('#')
  const payload = hash < 0 ? null : decodeSharePayload(url.slice(hash))
  if (payload?.k === 'b')
    return query('/share', { title: payload.t, author: payload.a, sbu: payload.s, oid: payload.o })
  if (payload?.k === 's')
    return query('/add-server', { provider: payload.p, url: payload.u, name: payload.n })
  return path === SHARE_SERVER_PATH ? '/add-server' : '/share'
}

const importFile = (url: string) => `/import-file?url=${encodeURIComponent(url)}`

/**
 * Called with every address that the system passes to the app. Returns the address that the router should open, or ""
 * for none.
 */
export function redirectSystemPath({ path, initial }: { path: string; initial: boolean }): string {
  // The rest can contain secrets of a sign-in
  logger.info('[link] system path', { path: path.replace(/[?#].*$/s, ''), initial })
  if (isPlexAuthReturnLink(path) || isOAuthReturnLink(path)) return ''
  if (!isDevClientLaunchUrl(path)) markLaunchLinkArrived()
  const shared = redirectUniversalLink(path)
  if (shared) return shared

  if (!/^content:\/\//i.test(path)) {
    if (/\.(epub|m4b|m4a|mp3)$/i.test(path)) {
      // Only files of the device, not links that contain the path of one
      if (/^(file:\/\/)?\//i.test(path)) openedContentUrls.remember(path)
      return importFile(path)
    }
    if (initial || !routeTabLinkOverRoot(path)) return path
    logger.info('[link] routed into a tab')
    return ''
  }
  openedContentUrls.remember(path)
  if (openRouteGate.shouldRoute(path, openedContentGuard.isActive)) return importFile(path)
  logger.warn('[import-file] that file is already importing; staying')
  return initial ? '/' : ''
}
