/** How a server expects its token: "cookie" is the usual bearer header. */
export type TokenKind = 'cookie' | 'plex'

export const tokenHeader = (kind: TokenKind, token: string): Record<string, string> =>
  kind === 'plex' ? { 'X-Plex-Token': token } : { Authorization: `Bearer ${token}` }

/** Whether a web address lies on the server with this base address, and so may be sent its token. */
export const isSameOrigin = (address: string, baseUrl: string): boolean =>
  /^https?:/i.test(address) && URL.canParse(address) && new URL(address).origin === URL.parse(baseUrl)?.origin

/** The same, also after the server has moved from "http" to "https" on its host. */
export function isOnServer(address: string, baseUrl: string): boolean {
  const secured = URL.parse(baseUrl)
  if (secured?.protocol === 'http:') secured.protocol = 'https:'
  return isSameOrigin(address, baseUrl) || (!!secured && !secured.port && isSameOrigin(address, secured.href))
}
