import { onTableWrite } from '#app/database/connection/read-cache.ts'
import { listAllServerConnections } from '#app/database/servers/connections.ts'
import { getServers } from '#app/database/servers/servers.ts'
import { setOwnServers } from '#app/platform/network.ts'
import { migrationsComplete } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'

async function tellOwnServers(): Promise<void> {
  const [servers, connections] = await Promise.all([getServers(), listAllServerConnections()])
  await setOwnServers('library', [
    ...servers.flatMap(({ baseUrl, plexConnections }) => [
      baseUrl,
      ...(plexConnections ?? []).map(({ uri }) => uri),
    ]),
    ...connections.map(({ url }) => url),
  ])
}

/** Tells the device where the user's servers are: addresses in strangers' files can't reach others at home. */
export function startTellingOwnServers(): void {
  onAction(migrationsComplete, tellOwnServers)
  onTableWrite((table) => {
    if (table === 'server' || table === 'server_connection') tellOwnServers().catch(() => {})
  })
}
