import { db } from '#app/database/handles.ts'
import { decodeJsonColumn } from '#app/database/json-columns.ts'
import { reelectGroupsTouchingServer } from '#app/database/links/primary-election.ts'
import type { ServerCapabilities, TableRow } from '#app/database/schema.ts'
import { providerDefaultColor } from '#app/database/servers/server-colors.ts'
import { accountIdOf } from '#app/database/servers/server-identity.ts'
import {
  getServers,
  noteServerEnabledWrite,
  NOTHING_SYNCED,
  type Server,
  switchOffOtherLibraries,
  updateServer,
} from '#app/database/servers/servers.ts'
import { setServerAccount } from '#app/features/sources/server-account.ts'
import { allowLoginAt, readServerToken, saveServerToken } from '#app/features/sources/server-credentials.ts'
import { randomUUID } from '#app/platform/random.ts'
import { parsePlexConnections, type PlexDevice, type PlexDirectory } from './account/records.ts'
import type { PlexAccount } from './account/slice.ts'

/*
 * Each library that was ever chosen has a server row, of which at most one is switched on. The books of the others are
 * hidden.
 */

const PLEX_DEFAULT_CAPABILITIES: ServerCapabilities = {
  offlineLocalRead: false,
  offlineLocalListen: false,
  cloudDownload: true,
  cloudUpload: false,
  cloudStream: true,
  cloudSync: true,
  export: false,
}

export type PlexLibraryChoice = {
  machineIdentifier: string
  serverName: string
  sectionKey: string
  sectionTitle: string
  /** The keys of all libraries that the server has now. */
  presentKeys?: readonly string[]
  baseUrl: string
  accessToken: string | null
  /** As JSON text. */
  connections: string | null
}

export const isPlexRow = ({ provider }: Pick<Server, 'provider'>): boolean => provider === 'plex_manual'

/** Whether the library was deleted on the server and made anew. Its books then keep their places. */
const isFormerLibrary = (
  { plexSectionId, plexLibraryTitle }: Pick<TableRow<'server'>, 'plexSectionId' | 'plexLibraryTitle'>,
  { sectionTitle, presentKeys }: Pick<PlexLibraryChoice, 'sectionTitle' | 'presentKeys'>,
) => plexLibraryTitle === sectionTitle && !!plexSectionId && presentKeys?.includes(plexSectionId) === false

/** Returns the library's key on the server. Stores its new title, or the new key if the library was made anew. */
export async function followLibrary(
  server: Server,
  sectionKey: string,
  present: readonly PlexDirectory[],
): Promise<string> {
  const library = present.find(({ key }) => key === sectionKey)
  if (library) {
    if (library.title !== server.plexLibraryTitle)
      await updateServer(server.uuid, { plexLibraryTitle: library.title })
    return sectionKey
  }
  const presentKeys = present.map(({ key }) => key)
  const successor = present.find(({ title }) => isFormerLibrary(server, { sectionTitle: title, presentKeys }))
  if (!successor) return sectionKey
  const hasOwnRow = (await getServers()).some(
    (row) =>
      row.plexMachineIdentifier === server.plexMachineIdentifier && row.plexSectionId === successor.key,
  )
  if (hasOwnRow) return sectionKey
  await updateServer(server.uuid, { plexSectionId: successor.key, ...NOTHING_SYNCED })
  return successor.key
}

/**
 * Switches the chosen library on and all others off. Creates its row the first time. Without `account`, the library is
 * that of whoever uses the machine's other libraries.
 */
export async function setActivePlexLibrary(choice: PlexLibraryChoice, account: PlexAccount | null = null) {
  const { switched, ...result } = await db.transaction().execute(async (transaction) => {
    const rows = await transaction
      .selectFrom('server')
      .selectAll()
      .where('provider', '=', 'plex_manual')
      .execute()
    const ofMachine = rows.filter((row) => row.plexMachineIdentifier === choice.machineIdentifier)
    const match =
      ofMachine.find((row) => row.plexSectionId === choice.sectionKey) ??
      ofMachine.find((row) => isFormerLibrary(row, choice))
    const uuid = match?.uuid ?? randomUUID()
    const others = await switchOffOtherLibraries(transaction, uuid)
    const chosen = {
      enabled: 'true',
      baseUrl: choice.baseUrl,
      plexConnections: choice.connections,
      plexServerName: choice.serverName,
      plexLibraryTitle: choice.sectionTitle,
      plexSectionId: choice.sectionKey,
    } as const
    noteServerEnabledWrite(match ? 'plexSwap' : 'plexSwap:new', [uuid], 'true')
    const changes = match?.plexSectionId === choice.sectionKey ? chosen : { ...chosen, ...NOTHING_SYNCED }
    if (match) await transaction.updateTable('server').set(changes).where('uuid', '=', uuid).execute()
    else
      await transaction
        .insertInto('server')
        .values({
          ...chosen,
          uuid,
          provider: 'plex_manual',
          name: rows.find(({ name }) => name !== null)?.name ?? null,
          color: rows[0]?.color ?? providerDefaultColor('plex_manual'),
          capabilities: JSON.stringify(PLEX_DEFAULT_CAPABILITIES),
          plexMachineIdentifier: choice.machineIdentifier,
          pinnedConnectionUri: ofMachine[0]?.pinnedConnectionUri ?? null,
          username: ofMachine[0]?.username ?? null,
          userPermissions: ofMachine[0] ? JSON.stringify(ofMachine[0].userPermissions) : null,
        })
        .execute()
    return { serverUuid: uuid, created: !match, switched: [...others, uuid] }
  })
  if (account) await setServerAccount(result.serverUuid, account.username, account)
  if (choice.accessToken)
    await saveServerToken(result.serverUuid, choice.accessToken, [
      choice.baseUrl,
      ...parsePlexConnections(decodeJsonColumn(choice.connections)).map(({ uri }) => uri),
    ])
  for (const uuid of switched) await reelectGroupsTouchingServer(uuid)
  return result
}

const updateRowsOf = (machineIdentifier: string) =>
  db
    .updateTable('server')
    .where('provider', '=', 'plex_manual')
    .where('plexMachineIdentifier', '=', machineIdentifier)

export async function setPlexPinnedConnection(machineIdentifier: string, uri: string | null): Promise<void> {
  await updateRowsOf(machineIdentifier).set({ pinnedConnectionUri: uri }).execute()
}

export async function storePlexServerNames(servers: readonly PlexDevice[]): Promise<void> {
  for (const { clientIdentifier, name } of servers)
    if (name)
      await updateRowsOf(clientIdentifier)
        .set({ plexServerName: name })
        .where('plexServerName', 'is not', name)
        .execute()
}

/** Notes whose libraries these are where it isn't known. Earlier versions didn't store it. */
export async function noteLibraryAccount(account: PlexAccount): Promise<void> {
  for (const row of (await getServers()).filter(isPlexRow))
    if (!accountIdOf(row)) await setServerAccount(row.uuid, account.username, account)
}

/**
 * Updates the tokens and addresses of these machines' rows. Returns those whose token changed. Another person's rows
 * change only with `isChosen`, and then become those of this account.
 */
export async function adoptPlexTokens(
  servers: readonly PlexDevice[],
  account: PlexAccount | null,
  isChosen: boolean,
): Promise<Server[]> {
  const renewed: Server[] = []
  for (const row of (await getServers()).filter(isPlexRow)) {
    const device = servers.find(({ clientIdentifier }) => clientIdentifier === row.plexMachineIdentifier)
    if (!device?.accessToken) continue
    const isOthers = account && accountIdOf(row) && accountIdOf(row) !== account.accountId
    if (isOthers && !isChosen) continue
    if (account) await setServerAccount(row.uuid, account.username ?? row.username, account)
    const plexConnections = JSON.stringify(device.connections)
    if (plexConnections !== JSON.stringify(row.plexConnections))
      await updateServer(row.uuid, { plexConnections })
    const addresses = device.connections.map(({ uri }) => uri)
    await allowLoginAt(row.uuid, addresses)
    if (device.accessToken === (await readServerToken(row.uuid))) continue
    await saveServerToken(row.uuid, device.accessToken, addresses)
    renewed.push(row)
  }
  return renewed
}

export const listPreviousPlexBooks = () =>
  db
    .selectFrom('book')
    .innerJoin('server', 'server.uuid', 'book.serverUuid')
    .select([
      'book.uuid as bookUuid',
      'book.title',
      'server.uuid as serverUuid',
      'plexServerName',
      'plexLibraryTitle',
    ])
    .where('server.provider', '=', 'plex_manual')
    .where('server.enabled', '=', 'false')
    .orderBy('book.title')
    .execute()
