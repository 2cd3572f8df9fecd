/** How a server expects its token: "cookie" is the usual bearer header. */
export type TokenKind = 'cookie' | 'plex'

export const tokenHeader = (kind: TokenKind, token: string): Record<string, string> =>
  kind === 'plex' ? { 'X-Plex-Token': token } : { Authorization: `Bearer ${token}` }

/** Whether a web address lies on the server with this base address, and so may be sent its token. */
export const isSameOrigin = (address: string, baseUrl: string): boolean =>
  /^https?:/i.test(address) && URL.canParse(address) && new URL(address).origin === URL.parse(baseUrl)?.origin
