import { plexAccountUrl } from '#app/core/build-flags.ts'
import { saveCredential } from '#app/features/sources/server-credentials.ts'
import { deviceModel } from '#app/platform/device-facts.ts'
import { randomUUID } from '#app/platform/random.ts'
import { secureStore } from '#app/platform/storage/secure-store.ts'
import { IS_ANDROID } from '#app/platform/system.ts'

/* What every request to Plex needs: addresses, the installation's identity, headers. */

export const PLEX_REQUEST_TIMEOUT = 30_000
export const PLEX_PAGINATION = { DEFAULT_LIMIT: 50, MAX_LIMIT: 250 }
export const PLEX_METADATA_TYPES = { ARTIST: 8, ALBUM: 9, TRACK: 10 }
export const PLEX_LIBRARY_IDENTIFIER = 'com.plexapp.plugins.library'
export const PLEX_CLIENT_INFO = {
  PRODUCT: 'Lectern Voduro',
  VERSION: '1.0.0',
  PLATFORM: IS_ANDROID ? 'Android' : 'iOS',
  DEVICE: 'iPhone',
}
const PLEX_CLIENT_ID_KEY = 'plex.clientIdentifier'

const section = (base: string, key: string) => `${base}/library/sections/${encodeURIComponent(key)}`
const item = (base: string, ...keys: string[]) =>
  `${base}/library/metadata/${keys.map(encodeURIComponent).join(',')}`

export const PLEX_API_ENDPOINTS = {
  CREATE_PIN: () => `${plexAccountUrl()}/api/v2/pins?strong=true`,
  POLL_PIN: (id: number) => `${plexAccountUrl()}/api/v2/pins/${id}`,
  USER: () => `${plexAccountUrl()}/api/v2/user`,
  USERS: () => `${plexAccountUrl()}/api/v2/home/users`,
  SWITCH_USER: (id: number) => `${plexAccountUrl()}/api/home/users/${id}/switch`,
  RESOURCES: () => `${plexAccountUrl()}/api/v2/resources`,
  SECTIONS: (base: string) => `${base}/library/sections?includeAdvanced=1`,
  SECTION_ALL: (base: string, key: string) => `${section(base, key)}/all`,
  SECTION_SEARCH: section,
  ITEM: item,
  METADATA: (base: string, key: string) => `${item(base, key)}?includeChapters=1`,
  CHILDREN: (base: string, key: string) => `${item(base, key)}/children`,
  TIMELINE: (base: string) => `${base}/:/timeline`,
  PROGRESS: (base: string) => `${base}/:/progress`,
}

const identity: { clientId?: string; loading?: Promise<string> } = {}

export const getPlexClientId = (): string => (identity.clientId ??= randomUUID())
export function setPlexClientId(clientId: string): void {
  identity.clientId = clientId
}

async function loadClientId(): Promise<string> {
  const stored = await secureStore.read(PLEX_CLIENT_ID_KEY)
  identity.clientId ??= stored ?? randomUUID()
  if (!stored) await saveCredential(PLEX_CLIENT_ID_KEY, identity.clientId)
  return identity.clientId
}

/**
 * Called before each request. The identifier is stored, because with a new one in every run Plex would list new
 * devices.
 */
export const initPlexClientId = async (): Promise<string> =>
  identity.clientId ?? (identity.loading ??= loadClientId().catch(getPlexClientId))

export const getPlexHeaders = (token?: string | null): Record<string, string> => ({
  ...(token && { 'X-Plex-Token': token }),
  'X-Plex-Client-Identifier': getPlexClientId(),
  'X-Plex-Product': PLEX_CLIENT_INFO.PRODUCT,
  'X-Plex-Version': PLEX_CLIENT_INFO.VERSION,
  'X-Plex-Device': PLEX_CLIENT_INFO.DEVICE,
  'X-Plex-Device-Name': deviceModel() || 'Android Device',
  'X-Plex-Platform': PLEX_CLIENT_INFO.PLATFORM,
  'X-Plex-Platform-Version': '1.0',
  Accept: 'application/json',
})

export type PlexQuery = Record<string, string | number | null | undefined>

export const buildPlexQueryParams = (query: PlexQuery): string =>
  new URLSearchParams(
    Object.entries(query).flatMap(([name, value]) =>
      value === null || value === undefined ? [] : [[name, String(value)]],
    ),
  ).toString()

export function buildPlexUrl(address: string, query: PlexQuery = {}): string {
  const params = buildPlexQueryParams(query)
  return params ? `${address}${address.includes('?') ? '&' : '?'}${params}` : address
}
