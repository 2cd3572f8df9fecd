import { db } from '#app/database/handles.ts'
import type { TableRow } from '#app/database/schema.ts'
import { saveCredential } from '#app/features/sources/server-credentials.ts'
import { secureStore } from '#app/platform/storage/secure-store.ts'
import { parsePlexConnections, type PlexDevice } from './records.ts'

/* Stores the server machines of the account. A row is kept when the account loses access to its machine. */

export type PlexResource = Omit<TableRow<'plexResource'>, 'accessToken'>

export const machineTokenKey = (machine: string): string => `plex.machine.${machine}.token`

/** Returns the token from this search for servers, else the stored one. Empty when there is none. */
export const readMachineToken = async ({ accessToken, clientIdentifier }: PlexDevice): Promise<string> =>
  accessToken || ((await secureStore.read(machineTokenKey(clientIdentifier))) ?? '')

export const listPlexResources = (): Promise<PlexResource[]> =>
  db
    .selectFrom('plexResource')
    .select(['machineIdentifier', 'name', 'connections', 'owned', 'lastSeenAt'])
    .orderBy('name')
    .execute()

export const getPlexResource = async (machine: string | null): Promise<PlexResource | undefined> =>
  (await listPlexResources()).find(({ machineIdentifier }) => machineIdentifier === machine)

export async function upsertPlexResources(servers: readonly PlexDevice[], lastSeenAt = Date.now()) {
  if (!servers.length) return
  for (const { clientIdentifier, accessToken } of servers) {
    const key = machineTokenKey(clientIdentifier)
    await (accessToken ? saveCredential(key, accessToken) : secureStore.remove(key))
  }
  await db
    .replaceInto('plexResource')
    .values(
      servers.map(({ clientIdentifier, name, connections, owned }) => ({
        machineIdentifier: clientIdentifier,
        name,
        connections: JSON.stringify(connections),
        owned: `${owned}` as const,
        lastSeenAt,
      })),
    )
    .execute()
}

/** The result has no token: see `readMachineToken`. */
export const plexResourceToDevice = (resource: PlexResource): PlexDevice => ({
  name: resource.name,
  clientIdentifier: resource.machineIdentifier,
  owned: resource.owned === 'true',
  accessToken: '',
  connections: parsePlexConnections(resource.connections),
})

export async function deletePlexResources(): Promise<void> {
  for (const { machineIdentifier } of await listPlexResources())
    await secureStore.remove(machineTokenKey(machineIdentifier))
  await db.deleteFrom('plexResource').execute()
}
