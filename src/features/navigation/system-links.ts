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

/** A sign-in that comes back belongs to the flow that waits for it. */
export const isPlexAuthReturnLink = (url: string): boolean => plexReturn.test(url)
export const isOAuthReturnLink = (url: string): boolean => oauthReturn.test(url)

const query = (route: string, fields: Record<string, string | undefined>) => {
  const given = Object.entries(fields).filter(([, value]) => value)
  return `${route}?${given.map(([name, value]) => `${name}=${encodeURIComponent(value!)}`).join('&')}`
}

/** Where a share link leads; null for any other address. */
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

/** Takes every address that the system hands to the app. Returns what the router is to open, or "" for nothing. */
export function redirectSystemPath({ path, initial }: { path: string; initial: boolean }): string {
  // what follows can be a secret of a sign-in
  logger.info('[link] system path', { path: path.replace(/[?#].*$/s, ''), initial })
  if (isPlexAuthReturnLink(path) || isOAuthReturnLink(path)) return ''
  if (!isDevClientLaunchUrl(path)) markLaunchLinkArrived()
  const shared = redirectUniversalLink(path)
  if (shared) return shared

  if (!/^content:\/\//i.test(path)) {
    if (/\.(epub|m4b|m4a|mp3)$/i.test(path)) {
      // a file of the device, not the link of some page that names one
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
