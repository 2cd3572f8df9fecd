import { db } from '#app/database/handles.ts'
import type { TableRow } from '#app/database/schema.ts'
import { parsePlexConnections, type PlexDevice } from './records.ts'

/* The server machines that discovery has seen. A row stays when the account loses access to its machine. */

export type PlexResource = TableRow<'plexResource'>

export const listPlexResources = (): Promise<PlexResource[]> =>
  db.selectFrom('plexResource').selectAll().orderBy('name').execute()

export const getPlexResource = async (machine: string | null): Promise<PlexResource | undefined> =>
  (await listPlexResources()).find(({ machineIdentifier }) => machineIdentifier === machine)

export async function upsertPlexResources(servers: readonly PlexDevice[], lastSeenAt = Date.now()) {
  if (!servers.length) return
  await db
    .replaceInto('plexResource')
    .values(
      servers.map(({ clientIdentifier, name, accessToken, connections, owned }) => ({
        machineIdentifier: clientIdentifier,
        name,
        accessToken,
        connections: JSON.stringify(connections),
        owned: `${owned}` as const,
        lastSeenAt,
      })),
    )
    .execute()
}

export const plexResourceToDevice = (resource: PlexResource): PlexDevice => ({
  name: resource.name,
  clientIdentifier: resource.machineIdentifier,
  owned: resource.owned === 'true',
  accessToken: resource.accessToken ?? '',
  connections: parsePlexConnections(resource.connections),
})

export async function deletePlexResources(): Promise<void> {
  await db.deleteFrom('plexResource').execute()
}
