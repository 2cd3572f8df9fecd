import { logger } from '#app/core/logging/logger.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import type { Server } from '#app/database/servers/servers.ts'
import {
  invalidateServerToken,
  saveCredential,
  serverPasswordKey,
  serverTokenKey,
} from '#app/features/sources/server-credentials.ts'
import { serversEndpoints } from '#app/features/sources/server-endpoints.ts'
import { facts } from '#app/platform/bridge/device.ts'
import { deviceFetch } from '#app/platform/network.ts'
import { randomUUID } from '#app/platform/random.ts'
import { absSignIn } from '#app/services/audiobookshelf/auth.ts'
import type { AppDispatch } from '#app/store/types.ts'

const { createSourceServer } = serversEndpoints.endpoints

/** Reads a login from the host's environment only: a build setting would put the password into the app's scripts. */
function readLogin(prefix: string, urlSetting = `${prefix}_URL`) {
  const read = (name: string) => facts().serviceSettings[name]?.trim() ?? ''
  const login = {
    baseUrl: read(urlSetting),
    username: read(`${prefix}_USERNAME`),
    password: read(`${prefix}_PASSWORD`),
  }
  return { ...login, available: Object.values(login).every(Boolean) }
}

/** The logins of the test servers, from `LECTERN_STORYTELLER_URL`, `LECTERN_STORYTELLER_USERNAME` and so on. */
export const getAutoAddConfig = () => ({
  storyteller: readLogin('STORYTELLER'),
  storytellerRemote: readLogin('STORYTELLER_REMOTE'),
  audiobookshelf: readLogin('AUDIOBOOKSHELF'),
  calibreWeb: readLogin('CALIBRE_WEB', 'CALIBRE_WEB_OPDS_URL'),
})
export type AutoAddLogin = keyof ReturnType<typeof getAutoAddConfig>

export const isServerAlreadyAdded = (baseUrl: string, servers: readonly Pick<Server, 'baseUrl'>[]): boolean =>
  servers.some((server) => server.baseUrl === baseUrl)

/* Each of these functions returns the new server's uuid, or null when its login isn't configured. */

export async function autoAddStorytellerServer(
  dispatch: AppDispatch,
  login: 'storyteller' | 'storytellerRemote' = 'storyteller',
): Promise<string | null> {
  const { available, baseUrl, username, password } = getAutoAddConfig()[login]
  if (!available) return null
  const response = await deviceFetch(new URL('/api/v2/token', baseUrl).href, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams({ usernameOrEmail: username, password }).toString(),
  })
  if (!response.ok) throw new Error(`Failed to fetch token: ${response.status}`)
  const token = decodeJsonObject(await response.text())?.access_token
  if (typeof token !== 'string') throw new Error('Server did not return a session token')

  const uuid = randomUUID()
  await saveCredential(serverTokenKey(uuid), token)
  invalidateServerToken(uuid, dispatch)
  await dispatch(
    createSourceServer.initiate({ uuid, baseUrl, provider: 'storyteller_manual', username }),
  ).unwrap()
  return uuid
}

export async function autoAddAudiobookshelfServer(dispatch: AppDispatch): Promise<string | null> {
  const { available, baseUrl, username, password } = getAutoAddConfig().audiobookshelf
  if (!available) {
    logger.warn('[auto-add] Audiobookshelf: .env config incomplete, nothing to do')
    return null
  }
  const uuid = randomUUID()
  const start = Date.now()
  logger.info(`[auto-add] Audiobookshelf: logging in at ${baseUrl}`)
  const accepted = await absSignIn.connect({ uuid, baseUrl }, { username, password })
  logger.info(`[auto-add] Audiobookshelf: login ok after ${Date.now() - start}ms, creating server ${uuid}`)
  await dispatch(
    createSourceServer.initiate({ uuid, baseUrl, provider: 'audiobookshelf_manual', username }),
  ).unwrap()
  await accepted?.finish(dispatch)
  logger.info(`[auto-add] Audiobookshelf: server ${uuid} created after ${Date.now() - start}ms`)
  return uuid
}

/** Doesn't sign in: a wrong password is noticed when the catalog is read. */
export async function addOpdsServer(
  dispatch: AppDispatch,
  catalog: { baseUrl: string; name?: string; username: string; password: string },
): Promise<string> {
  const { baseUrl, name, username, password } = catalog
  const uuid = randomUUID()
  // Before the row, so that no refresh reads the catalog without it
  if (password) await saveCredential(serverPasswordKey(uuid), password)
  await dispatch(
    createSourceServer.initiate({
      uuid,
      baseUrl,
      provider: 'opds_manual',
      name,
      username: username || undefined,
    }),
  ).unwrap()
  return uuid
}

export async function autoAddCalibreWebServer(dispatch: AppDispatch): Promise<string | null> {
  const login = getAutoAddConfig().calibreWeb
  return login.available ? addOpdsServer(dispatch, login) : null
}
