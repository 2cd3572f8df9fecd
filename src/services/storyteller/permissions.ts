import { decodeJsonObject } from '#app/database/json-columns.ts'
import type { Server } from '#app/database/servers/servers.ts'
import { isLecternCloudServer } from '#app/database/servers/sources.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'

export type StorytellerPermissions = { bookCreate: boolean; bookUpdate: boolean; bookProcess: boolean }

/** Reads the rights from a user record or its JSON text, where they are at the top level or under `permissions`. */
export function parseStorytellerPermissions(value: unknown): StorytellerPermissions | null {
  const user = decodeJsonObject(value)
  if (!user) return null
  const flags = isRecord(user.permissions) ? user.permissions : user
  return {
    bookCreate: flags.bookCreate === true,
    bookUpdate: flags.bookUpdate === true,
    bookProcess: flags.bookProcess === true,
  }
}

/** Reads the account's id from a user record or its JSON text. */
export const storytellerAccountId = (value: unknown): string | undefined =>
  textOrNull(decodeJsonObject(value)?.id) ?? undefined

const PERMISSIONS_STALE_MS = 6 * 3_600_000
export const permissionsAreStale = (checkedAt: number | null, now = Date.now()): boolean =>
  hasPassed(PERMISSIONS_STALE_MS, checkedAt, now)

type Candidate = Pick<Server, 'uuid' | 'provider' | 'enabled' | 'userPermissions'>

export function canCreateReadaloudOn(server: Candidate): boolean {
  if (server.enabled !== 'true') return false
  if (isLecternCloudServer(server)) return true
  const permissions =
    server.provider === 'storyteller_manual' && parseStorytellerPermissions(server.userPermissions)
  return Boolean(permissions && permissions.bookCreate && permissions.bookProcess)
}

export const readaloudCreateServers = <Row extends Candidate>(servers: readonly Row[]): Row[] =>
  servers.filter(canCreateReadaloudOn)

/** Returns the servers that can make a readaloud, and the one to use: the user's choice, else the first. */
export function createTargetServer<Row extends Candidate>(
  servers: readonly Row[],
  preferences: { readaloudCreateServerUuid?: string | null } | undefined,
): { eligible: Row[]; target: Row | null } {
  const eligible = readaloudCreateServers(servers)
  const chosen = eligible.find(({ uuid }) => uuid === preferences?.readaloudCreateServerUuid)
  return { eligible, target: chosen ?? eligible[0] ?? null }
}
