import { delay } from 'es-toolkit/promise'
import { logger } from '#app/core/logging/logger.ts'
import { buildPlexUrl, getPlexClientId, PLEX_API_ENDPOINTS } from './protocol.ts'
import { parsePlexServers, type PlexHomeUser, type PlexPin, type PlexUser } from './records.ts'
import { failAs, PlexAuthenticationError, plexFetch, plexRequest, statusLine } from './transport.ts'

/* The Plex account service: signing in, Plex Home, and the account's servers. */

const PLEX_PIN_POLL_INTERVAL = 2000
const PLEX_PIN_POLL_TIMEOUT = 120_000
const RATE_LIMIT_PAUSE_MS = 5000

export async function createPin(): Promise<PlexPin & { clientIdentifier: string }> {
  try {
    const response = await plexFetch(PLEX_API_ENDPOINTS.CREATE_PIN(), null, { method: 'POST' })
    if (!response.ok) throw new Error(`Failed to create PIN: ${statusLine(response)}`)
    const pin: PlexPin = await response.json()
    return { ...pin, clientIdentifier: pin.clientIdentifier || getPlexClientId() }
  } catch (error) {
    logger.error('[Plex] createPin error:', error)
    return failAs('Plex PIN creation failed')(error)
  }
}

async function readPin(pinId: number): Promise<PlexPin | 'rate-limited'> {
  try {
    const response = await plexFetch(PLEX_API_ENDPOINTS.POLL_PIN(pinId), null)
    if (response.ok) return await response.json()
    logger.warn(`[Plex] poll response not ok: ${response.status}`)
    if (response.status === 429) return 'rate-limited'
    throw new Error(`Poll failed: ${response.status}`)
  } catch (error) {
    logger.error('[Plex] poll error:', error)
    return failAs('Plex PIN polling failed')(error)
  }
}

/** Waits until the user has approved the PIN, and returns the account's token. */
export async function pollPin(pinId: number, signal?: AbortSignal): Promise<string> {
  const start = Date.now()
  while (Date.now() - start < PLEX_PIN_POLL_TIMEOUT) {
    if (signal?.aborted) throw new Error('Plex PIN polling cancelled')
    // Without the PIN's id, which is one of the two values needed to get the token
    logger.warn(`[Plex] polling PIN, elapsed: ${Math.round((Date.now() - start) / 1000)}s`)
    const pin = await readPin(pinId)
    if (pin !== 'rate-limited' && pin.authToken) return pin.authToken
    await delay(pin === 'rate-limited' ? RATE_LIMIT_PAUSE_MS : PLEX_PIN_POLL_INTERVAL)
  }
  throw new Error('Plex authentication timeout - PIN was not confirmed')
}

/** Returns only the fields that are shown, because the whole record contains the token. */
export async function fetchUserInfo(token: string): Promise<PlexUser & { id: number }> {
  const user = await plexRequest<PlexUser>(PLEX_API_ENDPOINTS.USER(), token)
  if (!user?.id) throw new Error('Failed to fetch user info: the answer names no user')
  return { id: user.id, username: user.username, email: user.email }
}

export const completeAuthentication = (token: string) =>
  fetchUserInfo(token).catch(failAs('Plex authentication completion failed'))

export async function getHomeUsers(token: string): Promise<PlexHomeUser[]> {
  const answer = await plexRequest<PlexHomeUser[] | { users?: unknown }>(PLEX_API_ENDPOINTS.USERS(), token)
  const users = Array.isArray(answer) ? answer : answer?.users
  return Array.isArray(users) ? users : []
}

/** This address answers in XML, whatever the request accepts. */
export async function switchUser(token: string, memberId: number, pin?: string) {
  const url = buildPlexUrl(PLEX_API_ENDPOINTS.SWITCH_USER(memberId), { pin: pin || null })
  const response = await plexFetch(url, token, { method: 'POST' })
  if (response.status === 401) throw new PlexAuthenticationError('Invalid PIN or unauthorized')
  if (!response.ok) throw new Error(`Failed to switch user: ${statusLine(response)}`)
  const xml = await response.text()
  const attribute = (name: string) => new RegExp(`\\s${name}="([^"]+)"`).exec(xml)?.[1]
  const accessToken = attribute('authenticationToken')
  if (!accessToken) throw new Error('Switch succeeded but no auth token in response')
  return { accessToken, userId: Number(attribute('id')) || memberId, username: attribute('username') ?? '' }
}

export const listAccountServers = async (token: string) =>
  parsePlexServers(
    await plexRequest(buildPlexUrl(PLEX_API_ENDPOINTS.RESOURCES(), { includeHttps: 1 }), token),
  )
