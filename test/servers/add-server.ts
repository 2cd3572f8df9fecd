import { randomUUID } from 'node:crypto'
import type { NewTableRow } from '#app/database/schema.ts'
import { upsertPrimaryServerConnection } from '#app/database/servers/connections.ts'
import { createServer, type Server } from '#app/database/servers/servers.ts'
import { saveCredential, serverTokenKey } from '#app/features/sources/server-credentials.ts'

/**
 * Adds a test server to the open library, signed in. It is a Storyteller server unless `row` names another provider.
 */
export async function addSignedInServer(
  peer: { url: string; tokens: { issue: () => string } },
  row: Partial<NewTableRow<'server'>> = {},
): Promise<Server> {
  const server = await createServer({ uuid: randomUUID(), baseUrl: peer.url, ...row })
  await upsertPrimaryServerConnection({ serverUuid: server.uuid, url: server.baseUrl })
  await saveCredential(serverTokenKey(server.uuid), peer.tokens.issue())
  return server
}
