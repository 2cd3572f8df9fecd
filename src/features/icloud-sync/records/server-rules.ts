import { isPlainObject } from 'es-toolkit/predicate'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import type { ServerConnection } from '#app/database/servers/connections.ts'
import { PROVIDER_FACTS, PROVIDERS } from '#app/database/servers/provider-facts.ts'
import {
  accountName,
  accountOf,
  addressesOf,
  instanceIdOf,
  isSameAccount,
} from '#app/database/servers/server-identity.ts'
import type { Server } from '#app/database/servers/servers.ts'
import { withoutUrlLogin } from '#app/database/servers/sources.ts'
import { HIDDEN_KEY, hasHiddenKey, replaceAddressKeys } from '#app/lib/addresses/address-keys.ts'
import { obfuscateId } from '#app/lib/errors/redaction.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'
import type { Snapshot } from './pass-helpers.ts'

const syncableProviders = PROVIDERS.filter((provider) => PROVIDER_FACTS[provider].isSynced)

type SyncedLibrary = { enabled: boolean; indexEnabled: boolean; key: string; label: string }
/**
 * The synced data of a server, never a token or a password. A device uses `enabled` only when it creates the server.
 */
export type SyncedServer = Pick<
  Server,
  | 'baseUrl'
  | 'color'
  | 'name'
  | 'plexLibraryTitle'
  | 'plexMachineIdentifier'
  | 'plexSectionId'
  | 'plexServerName'
  | 'preferredFormats'
  | 'provider'
  | 'username'
> & {
  /** The server's own id of the account. */
  accountId: string | null
  enabled: boolean
  libraries: SyncedLibrary[]
  /** See `getBookNamespaces`. */
  bookNamespace: string | null
}

export const isSyncableServer = ({ managed, provider }: Server): boolean =>
  managed !== 'true' && PROVIDER_FACTS[provider].isSynced

/** Two characters tell two people's addresses on one server apart, and almost nothing about their keys. */
const hideKey = (key: string) => (hasHiddenKey(key) ? key : HIDDEN_KEY + obfuscateId(key).slice(5, 7))
/** The address without what lets others in: a login, or the key of a catalog's personal address. */
const openAddress = (address: string) => replaceAddressKeys(withoutUrlLogin(address), hideKey)

/** Servers are compared by this text, so the order of its properties is fixed. */
export const encodeSyncedServer = (server: SyncedServer): string =>
  JSON.stringify({
    baseUrl: openAddress(server.baseUrl),
    color: server.color,
    libraries: server.libraries
      .toSorted((a, b) => (a.key < b.key ? -1 : 1))
      .map(({ enabled, indexEnabled, key, label }) => ({ enabled, indexEnabled, key, label })),
    name: server.name,
    plexLibraryTitle: server.plexLibraryTitle,
    plexMachineIdentifier: server.plexMachineIdentifier,
    plexSectionId: server.plexSectionId,
    plexServerName: server.plexServerName,
    preferredFormats: server.preferredFormats || undefined,
    provider: server.provider,
    username: server.username,
    // Left out when it is the default, as in older versions
    accountId: server.accountId ?? undefined,
    enabled: server.enabled ? undefined : false,
    bookNamespace: server.bookNamespace ?? undefined,
  })

/** Returns null for a tombstone's empty text, and for a kind of server that this version doesn't know. */
export function decodeSyncedServer(text: unknown): SyncedServer | null {
  const value = decodeJsonObject(text)
  const provider = syncableProviders.find((known) => known === value?.provider)
  if (typeof value?.baseUrl !== 'string' || !provider) return null
  const libraries: unknown[] = Array.isArray(value.libraries) ? value.libraries : []
  return {
    baseUrl: openAddress(value.baseUrl),
    provider,
    color: textOrNull(value.color),
    name: textOrNull(value.name),
    username: textOrNull(value.username),
    plexLibraryTitle: textOrNull(value.plexLibraryTitle),
    plexMachineIdentifier: textOrNull(value.plexMachineIdentifier),
    plexSectionId: textOrNull(value.plexSectionId),
    plexServerName: textOrNull(value.plexServerName),
    preferredFormats: textOrNull(value.preferredFormats) || null,
    accountId: textOrNull(value.accountId),
    enabled: value.enabled !== false,
    bookNamespace: textOrNull(value.bookNamespace),
    libraries: libraries.filter(isPlainObject).flatMap(({ key, label, enabled, indexEnabled }) =>
      typeof key === 'string'
        ? {
            key,
            label: textOrNull(label) ?? key,
            enabled: enabled === true,
            indexEnabled: indexEnabled === true,
          }
        : [],
    ),
  }
}

/** Returns whether the record of an earlier version shows the key of a personal address. */
export function hasOpenKey(recordValue: unknown): boolean {
  const address = textOrNull(decodeJsonObject(recordValue)?.baseUrl)
  return address !== null && replaceAddressKeys(address, hideKey) !== address
}

const comparableUrl = (url: string) => url.replace(/\/+$/, '').toLowerCase()
export const isSameAddress = (a: string, b: string): boolean =>
  comparableUrl(openAddress(a)) === comparableUrl(openAddress(b))

const syncedAccount = ({ username, accountId }: Pick<SyncedServer, 'username' | 'accountId'>) => ({
  account: accountName(username),
  accountId,
})

/**
 * Returns the same server if the user has also added it on this device, at whatever address. A Plex machine has an
 * entry for each of its libraries, and a user can have several accounts on any other server. A record without an
 * account matches all of them.
 */
export function matchLocalServer(
  synced: SyncedServer,
  servers: readonly Server[],
  connections: readonly ServerConnection[],
): Server | undefined {
  const { provider, baseUrl, username, plexMachineIdentifier, plexSectionId, bookNamespace } = synced
  const ofKind = servers.filter((server) => server.provider === provider)
  if (plexMachineIdentifier)
    return ofKind.find(
      (server) =>
        server.plexMachineIdentifier === plexMachineIdentifier && server.plexSectionId === plexSectionId,
    )
  const there = ofKind.filter(
    (server) =>
      addressesOf(server, connections).some((address) => isSameAddress(address, baseUrl)) ||
      (!!bookNamespace && instanceIdOf(server) === bookNamespace.split('~')[0]),
  )
  const ofAccount = there.filter((server) => isSameAccount(accountOf(server), syncedAccount(synced)))
  return ofAccount.find((server) => server.username === username) ?? ofAccount[0]
}

/** Values that each device decides itself, and publishes only when the user changes them there. */
export type OwnFacts = { baseUrl: string | null; enabled: boolean }
export type ServerSnapshot = Snapshot & { own?: OwnFacts }

/** Columns that never change on a device, because the login there belongs to them. */
export const LASTING_COLUMNS = [
  'provider',
  'baseUrl',
  'username',
  'plexMachineIdentifier',
  'plexSectionId',
] as const

/**
 * Returns the local server for its record. Values that devices keep for themselves are taken from the record; otherwise
 * two devices with different values would overwrite each other for ever.
 */
export function describeLocalServer(
  server: Omit<SyncedServer, 'enabled'>,
  own: OwnFacts,
  snapshot: ServerSnapshot | undefined,
  remote: SyncedServer | null | undefined,
): string {
  const known = snapshot ? decodeSyncedServer(snapshot.value) : remote
  const before = snapshot?.own ?? own
  // After a sign-in to another account, the record is still that of the first one
  const isOwnAccount = !known || isSameAccount(syncedAccount(known), syncedAccount(server))
  return encodeSyncedServer({
    ...server,
    baseUrl: (known && before.baseUrl === own.baseUrl ? known.baseUrl : own.baseUrl) ?? server.baseUrl,
    username: known?.username ?? server.username,
    plexMachineIdentifier: known?.plexMachineIdentifier ?? server.plexMachineIdentifier,
    plexSectionId: known?.plexSectionId ?? server.plexSectionId,
    enabled: known && before.enabled === own.enabled ? known.enabled : own.enabled,
    accountId: known?.accountId ?? (isOwnAccount ? server.accountId : null),
    bookNamespace: known?.bookNamespace ?? (isOwnAccount ? server.bookNamespace : null),
  })
}

export type RemoteServer = { server: SyncedServer | null; updatedAt: number; deletedAt: number }
export type ServerAction = 'noop' | 'push' | 'apply' | 'create-local' | 'delete-local' | 'push-tombstone'

/**
 * `local` is this device's encoded server, which can have been changed until `changedAt`. `deletedAt` is the time at which
 * it was deleted here.
 */
export function reconcileServer(
  local: string | null,
  snapshot: Snapshot | undefined,
  remote: RemoteServer | null,
  deletedAt: number | undefined,
  changedAt: number,
): ServerAction {
  const localChanged = local !== snapshot?.value
  if (!remote) {
    if (deletedAt !== undefined) return 'push-tombstone'
    return local === null ? 'noop' : 'push'
  }
  if (remote.deletedAt > 0) {
    if (local === null) return 'noop'
    return localChanged && changedAt > remote.deletedAt ? 'push' : 'delete-local'
  }
  if (deletedAt !== undefined && deletedAt >= remote.updatedAt) return 'push-tombstone'
  // A newer version may have written it
  if (!remote.server) return 'noop'
  // A personal address must be typed here, too; then the two are matched
  if (local === null) return hasHiddenKey(remote.server.baseUrl) ? 'noop' : 'create-local'
  const remoteChanged = encodeSyncedServer(remote.server) !== (snapshot?.value ?? local)
  if (!remoteChanged) return localChanged ? 'push' : 'noop'
  return !snapshot || remote.updatedAt > snapshot.timestamp ? 'apply' : 'push'
}
