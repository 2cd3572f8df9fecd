import type { Credentials } from '#app/core/http-authentication.ts'
import { getServer } from '#app/database/servers/servers.ts'
import { readBasicCredentials } from '#app/features/sources/server-credentials.ts'
import { loginFor } from './addresses.ts'

/**
 * Returns the catalog's login, if it has one and `url` has the same origin. Rejects when the server no longer exists.
 */
export async function getServerBasicAuth(serverUuid: string, url: string): Promise<Credentials | undefined> {
  const server = await getServer(serverUuid)
  return loginFor(url, server.baseUrl, await readBasicCredentials(server))
}
