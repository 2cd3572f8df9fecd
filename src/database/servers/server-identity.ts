import { difference } from 'es-toolkit/array'
import { omit } from 'es-toolkit/object'
import { sql } from 'kysely'
import type { FormerServer } from '#app/core/preferences/default-preferences.ts'
import { bookKeyColumns } from '#app/database/books/belongings.ts'
import { areFormerBooks } from '#app/database/books/former-books.ts'
import { withoutForeignKeys } from '#app/database/connection/without-foreign-keys.ts'
import { db } from '#app/database/handles.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import { isNumber } from '#app/database/links/book-keys.ts'
import { changePreference, getPreferences } from '#app/database/preferences.ts'
import { replaceAddressKeys } from '#app/lib/addresses/address-keys.ts'
import { obfuscateId } from '#app/lib/errors/redaction.ts'
import { finiteOrNull } from '#app/lib/json/finite-or-null.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'
import { listAllServerConnections, type ServerConnection } from './connections.ts'
import { moveAuthorPictures } from './moved-addresses.ts'
import { findServer, getServer, getServers, type Server } from './servers.ts'

/*
 * Tells whether two servers are the same one. The uuid doesn't tell it: it changes when a server is removed and added
 * again, and each device has its own.
 */

/** Who is signed in to a server. */
export type Account = Pick<FormerServer, 'account' | 'accountId' | 'instanceId'>
export type ServerIdentity = Account & Pick<FormerServer, 'provider' | 'section' | 'names'>

/** The key of a personal address is as secret as a password, so it isn't kept after the server's removal. */
function addressName(url: string): string | null {
  const address = URL.parse(replaceAddressKeys(url, obfuscateId))
  return address && `${address.host}${address.pathname.replace(/\/+$/, '')}${address.search}`.toLowerCase()
}

/** Servers ignore the case of names. */
export const accountName = (username: string | null | undefined): string =>
  username?.trim().toLowerCase() ?? ''

/** BookOrbit's instance, or Audiobookshelf's first library. */
export const instanceIdOf = ({ userPermissions }: Pick<Server, 'userPermissions'>): string | null =>
  textOrNull(decodeJsonObject(userPermissions)?.instanceId)
/** BookOrbit's answer has the id in its user record. */
export function accountIdOf({ userPermissions }: Pick<Server, 'userPermissions'>): string | null {
  const { accountId, user } = decodeJsonObject(userPermissions) ?? {}
  const number = isRecord(user) ? finiteOrNull(user.id) : null
  return textOrNull(accountId) ?? number?.toString() ?? null
}
export const accountOf = (server: Pick<Server, 'username' | 'userPermissions'>): Account => ({
  account: accountName(server.username),
  accountId: accountIdOf(server),
  instanceId: instanceIdOf(server),
})
/**
 * Tells whether two accounts of one server belong to the same person. Their ids decide, because an account can be
 * renamed, and its name given to somebody else. Without ids the names do; an unknown account can be any.
 */
export function isSameAccount(a: Account, b: Account): boolean {
  if (a.accountId && b.accountId) {
    const isSetUpAnew = !!a.instanceId && !!b.instanceId && a.instanceId !== b.instanceId
    if (!isSetUpAnew) return a.accountId === b.accountId
    if (a.accountId === b.accountId && !isNumber(a.accountId)) return true
  }
  return !a.account || !b.account || a.account === b.account
}
/** Returns all addresses at which the server can be reached, the one in use first. */
export const addressesOf = (
  { uuid, baseUrl }: Pick<Server, 'uuid' | 'baseUrl'>,
  connections: readonly ServerConnection[],
): string[] => [baseUrl, ...connections.flatMap(({ serverUuid, url }) => (serverUuid === uuid ? url : []))]

/** Returns the server's own ids and all of its addresses, in the form in which they are compared. */
export function identityOf(server: Server, connections: readonly ServerConnection[]): ServerIdentity {
  const addresses = addressesOf(server, connections).map(addressName)
  const names = new Set([server.plexMachineIdentifier, instanceIdOf(server), ...addresses])
  return {
    provider: server.provider,
    ...accountOf(server),
    section: server.plexSectionId,
    names: [...names].filter((name) => name !== null),
  }
}

export const isSameServer = (a: ServerIdentity, b: ServerIdentity): boolean =>
  a.provider === b.provider && a.names.some((name) => b.names.includes(name))

export async function getServerIdentities(): Promise<Map<string, ServerIdentity>> {
  const [servers, connections] = await Promise.all([getServers(), listAllServerConnections()])
  return new Map(servers.map((server) => [server.uuid, identityOf(server, connections)]))
}

/**
 * Returns a function that tells whether two copies belong to different people, who have accounts on the same server. It
 * takes the uuids of the copies' servers, also of removed ones.
 */
export async function openPeopleTest(): Promise<(a: string | null, b: string | null) => boolean> {
  const known = new Map<string, ServerIdentity>([
    ...Object.entries((await getPreferences()).formerServers),
    ...(await getServerIdentities()),
  ])
  return (a, b) => {
    const [one, other] = [known.get(a ?? ''), known.get(b ?? '')]
    return !!one && !!other && one !== other && !isSameAccount(one, other) && isSameServer(one, other)
  }
}

/**
 * Under this name, two things aren't deleted with their server: highlights that wait to be sent, and which of its files
 * were downloaded. Without the latter, places and highlights in these books could no longer be exchanged with it.
 */
export const removed = (serverUuid: string) => `removed ${serverUuid}`
const renameInOrbitRows = (from: string, to: string): Promise<void> =>
  withoutForeignKeys(async (transaction) => {
    await sql`update or ignore bookorbit_state set server_uuid = ${to}
      where server_uuid = ${from} and kind like 'download-file:%'`.execute(transaction)
    await transaction
      .updateTable('bookorbitAnnotation')
      .set({ serverUuid: to })
      .where('serverUuid', '=', from)
      .execute()
  })

/** Changes the uuid in all that names a server without being deleted with it. */
export async function renameServer(from: string, to: string): Promise<void> {
  await withoutForeignKeys(async (handle) => {
    await sql`update or replace former_book set source = ${to} where source = ${from}`.execute(handle)
    await sql`update former_book set server_uuid = null where server_uuid = ${from}`.execute(handle)
    for (const { table, column } of await bookKeyColumns(handle))
      await sql`update or ignore ${sql.table(table)}
        set ${sql.ref(column)} = ${to} || substr(${sql.ref(column)}, ${from.length + 1})
        where substr(${sql.ref(column)}, 1, ${from.length + 1}) = ${`${from}/`}`.execute(handle)
    await sql`update notification_state set server_uuid = ${to} where server_uuid = ${from}`.execute(handle)
    await sql`update or ignore notification_subscription set ref = ${to}
      where scope = 'server' and ref = ${from}`.execute(handle)
  })
  // With another person's account, a server that stays has the same libraries
  if (await findServer(from)) return
  const { musicPlexLibrary, rightToLeftLibraries } = await getPreferences()
  if (musicPlexLibrary?.serverUuid === from)
    await changePreference('musicPlexLibrary', (library) => library && { ...library, serverUuid: to })
  if (rightToLeftLibraries.includes(from))
    await changePreference('rightToLeftLibraries', (libraries) =>
      libraries.map((library) => (library === from ? to : library)),
    )
}

/**
 * Remembers a server that is about to be removed. If the server stays and only its account changes, what belongs to the
 * former account gets a uuid of its own.
 */
export async function noteFormerServer(
  serverUuid: string,
  namespace: string | undefined,
  formerUuid = serverUuid,
): Promise<void> {
  const identity = (await getServerIdentities()).get(serverUuid)
  if (!identity) return
  const former = { ...identity, namespace: namespace ?? null }
  await changePreference('formerServers', (known) => ({ ...known, [formerUuid]: former }))
  await renameInOrbitRows(serverUuid, removed(formerUuid))
  if (formerUuid === serverUuid) return
  await renameServer(serverUuid, formerUuid)
  // The rest is deleted with a server that goes
  await db.deleteFrom('bookorbitState').where('serverUuid', '=', serverUuid).execute()
}

/**
 * Tells whether they can be one server with another address: somebody of the same name is signed in, and the ids, if both
 * told one, don't differ.
 */
const mayHaveMoved = (former: ServerIdentity, server: ServerIdentity): boolean =>
  former.provider === server.provider &&
  !!former.account &&
  former.account === server.account &&
  !(former.instanceId && server.instanceId)

/** Pictures of authors who stayed in the library are still at an address that the server had then. */
async function takeAuthorPictures(serverUuid: string, formerNames: readonly string[]): Promise<void> {
  const { baseUrl } = await getServer(serverUuid)
  for (const name of formerNames)
    for (const scheme of ['http', 'https']) await moveAuthorPictures(db, `${scheme}://${name}`, baseUrl)
}

/**
 * Gives a server what it had before it was removed: the books that left with it, their matches, its follow. `list` are
 * books of the server, by which it is also recognised when it was added by another address.
 */
export async function adoptFormerServer(
  serverUuid: string,
  list: Parameters<typeof areFormerBooks>[1] = [],
): Promise<void> {
  const former = Object.entries((await getPreferences()).formerServers)
  const identity = former.length && (await getServerIdentities()).get(serverUuid)
  if (!identity) return
  for (const [uuid, server] of former) {
    const isIt =
      isSameAccount(server, identity) &&
      (server.section ?? null) === identity.section &&
      (isSameServer(server, identity) ||
        (mayHaveMoved(server, identity) && (await areFormerBooks(uuid, list))))
    if (!isIt) continue
    if (uuid !== serverUuid) await renameServer(uuid, serverUuid)
    await renameInOrbitRows(removed(uuid), serverUuid)
    await takeAuthorPictures(serverUuid, difference(server.names, identity.names))
    await changePreference('formerServers', (known) => omit(known, [uuid]))
  }
}
