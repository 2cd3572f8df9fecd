import { db } from '#app/database/handles.ts'
import { insertServerLibraryIfServerExists, listServerLibraries } from '#app/database/servers/libraries.ts'
import { findServer, type Server, setServerUserPermissions } from '#app/database/servers/servers.ts'
import { valueList } from '#app/database/value-list.ts'
import { randomUUID } from '#app/platform/random.ts'
import type { BookOrbitAccess, BookOrbitLibrary } from '#app/services/bookorbit/records.ts'
import { bookOrbitClient } from '#app/services/bookorbit/session.ts'
import { fail } from '#app/services/bookorbit/validators.ts'

const CONNECTION_REMOVED = 'This BookOrbit connection was removed.'

export const requireServer = async (serverUuid: string): Promise<Server> =>
  (await findServer(serverUuid)) ?? fail(CONNECTION_REMOVED)

/** Stores the server's libraries. A new one is switched on; after that the user's choice is kept. */
async function mirrorLibraries(serverUuid: string, libraries: readonly BookOrbitLibrary[]): Promise<void> {
  const stored = await listServerLibraries(serverUuid)
  for (const { id, name: label } of libraries) {
    const key = String(id)
    const row = stored.find((library) => library.key === key)
    if (row?.label === label) continue
    if (row) await db.updateTable('serverLibrary').set({ label }).where('uuid', '=', row.uuid).execute()
    else {
      const library = { uuid: randomUUID(), serverUuid, key, label, enabled: 'true' } as const
      if ((await insertServerLibraryIfServerExists(library, 'bookorbit discovery')) === 'server-missing')
        fail(CONNECTION_REMOVED)
    }
  }
  const gone = stored
    .filter(({ key }) => !libraries.some(({ id }) => String(id) === key))
    .map(({ uuid }) => uuid)
  if (gone.length) await db.deleteFrom('serverLibrary').where('uuid', 'in', valueList(gone)).execute()
}

/** Reads and stores the account's rights and libraries. */
export async function discoverBookOrbitLibraries(serverUuid: string): Promise<BookOrbitAccess> {
  const client = await bookOrbitClient(serverUuid)
  const [user, libraries, { version, instanceId }] = await Promise.all([
    client.user(),
    client.libraries(),
    client.discover(),
  ])
  const access = { user, libraries, version, instanceId }
  const stored = JSON.stringify(access)
  if (JSON.stringify((await requireServer(serverUuid)).userPermissions) !== stored)
    await setServerUserPermissions(serverUuid, stored)
  await mirrorLibraries(serverUuid, libraries)
  return access
}
