import { decodeJsonObject } from '#app/database/json-columns.ts'
import { LECTERN_CLOUD_SERVER_UUID } from '#app/database/servers/sources.ts'
import { saveCredential, serverTokenKey } from '#app/features/sources/server-credentials.ts'
import { randomUUID } from '#app/platform/random.ts'
import { secureStore } from '#app/platform/storage/secure-store.ts'
import type { OrchestratorSession } from './orchestrator.ts'

/* Stores the hosted session, in the secure store only. */

const DEVICE_KEY = 'lectern.device.uuid'
const REFRESH_KEY = 'lectern.orchestrator.refresh'
const ACCESS_KEY = 'lectern.orchestrator.access'
const USER_KEY = 'lectern.user.uuid'
const RENEW_AT_KEY = 'lectern.bookhost.renewAt'
const DELETED_AT_KEY = 'lectern.cloud.deletedAt'
const CLOUD_SERVER_TOKEN_KEY = serverTokenKey(LECTERN_CLOUD_SERVER_UUID)
/** All keys except the device's own id. */
export const KEYS_CLEARED_ON_DELETE = [
  REFRESH_KEY,
  ACCESS_KEY,
  USER_KEY,
  RENEW_AT_KEY,
  CLOUD_SERVER_TOKEN_KEY,
]

/** A token that expires this soon counts as expired, because it may expire before it arrives. */
const EXPIRY_MARGIN_MS = 60_000

/** Returns the id of this installation at the orchestrator. It is kept when the account is deleted. */
export async function getDeviceUuid(): Promise<string> {
  const stored = await secureStore.read(DEVICE_KEY)
  if (stored) return stored
  const uuid = randomUUID()
  await saveCredential(DEVICE_KEY, uuid)
  return uuid
}

export async function saveOrchestratorSession(session: OrchestratorSession): Promise<void> {
  await saveCredential(REFRESH_KEY, session.refreshToken)
  await saveCredential(
    ACCESS_KEY,
    JSON.stringify({ token: session.accessToken, expiresAt: session.accessTokenExpiresAt }),
  )
}

export const getRefreshToken = (): Promise<string | null> => secureStore.read(REFRESH_KEY)

export async function getValidAccessToken(): Promise<string | null> {
  const { token, expiresAt } = decodeJsonObject(await secureStore.read(ACCESS_KEY)) ?? {}
  if (typeof token !== 'string' || typeof expiresAt !== 'string') return null
  return Date.parse(expiresAt) - Date.now() > EXPIRY_MARGIN_MS ? token : null
}

export const getBookhostToken = (): Promise<string | null> => secureStore.read(CLOUD_SERVER_TOKEN_KEY)

export const saveLecternUserUuid = (uuid: string): Promise<void> => saveCredential(USER_KEY, uuid)
export const getLecternUserUuid = (): Promise<string | null> => secureStore.read(USER_KEY)

export const saveBookhostRenewAt = (at: number | null): Promise<void> =>
  at === null ? secureStore.remove(RENEW_AT_KEY) : saveCredential(RENEW_AT_KEY, String(at))
export async function getBookhostRenewAt(): Promise<number | null> {
  const stored = await secureStore.read(RENEW_AT_KEY)
  return stored && Number.isFinite(Number(stored)) ? Number(stored) : null
}

/** Marks the account as deleted. From then on, only the user can connect again. */
export const markLecternCloudDeleted = (): Promise<void> =>
  saveCredential(DELETED_AT_KEY, new Date().toISOString())
export const wasLecternCloudDeleted = async (): Promise<boolean> =>
  Boolean(await secureStore.read(DELETED_AT_KEY))
export const clearLecternCloudDeleted = (): Promise<void> => secureStore.remove(DELETED_AT_KEY)
