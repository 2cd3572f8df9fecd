import { sql } from 'kysely'
import { describeBooks } from '#app/database/books/former-books.ts'
import { db } from '#app/database/handles.ts'
import type { ServerProvider } from '#app/database/schema.ts'
import { listAllServerConnections } from '#app/database/servers/connections.ts'
import {
  accountIdOf,
  accountName,
  accountOf,
  addressesOf,
  instanceIdOf,
  isSameAccount,
} from '#app/database/servers/server-identity.ts'
import { getServer, getServers, type Server } from '#app/database/servers/servers.ts'
import { normalizeSourceUrl } from '#app/database/servers/sources.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { connectionEndpoints } from './health/connection-endpoints.ts'
import { readLoginScope } from './server-credentials.ts'
import { serversEndpoints } from './server-endpoints.ts'

/* A server that the user adds a second time, perhaps by another address, stays one server. */

type Sought = {
  provider: ServerProvider
  baseUrl: string
  username: string | null
  /** The server's own id, if it has one, and that of the account. */
  instanceId?: string
  accountId?: string
  /** For a server without an id: tells whether one that is here is the same, at another address. */
  isSame?: (server: Server) => Promise<boolean>
}

/**
 * Tells whether a server that is being added has books of one that is here. `hasBook` asks it for one of them, by the
 * id and the title that it has on the server that is here.
 */
export async function hasBooksOf(
  { uuid }: Server,
  hasBook: (id: string, title: string) => Promise<boolean>,
): Promise<boolean> {
  const newest = sql<string>`(select uuid from book where server_uuid = ${uuid} order by created_at desc limit 3)`
  const books = await describeBooks(db, newest)
  const found = await Promise.all(
    books.map(async ({ id, title }) => !!id && hasBook(id, title).catch(() => false)),
  )
  return found.includes(true)
}

/**
 * Returns the server if it is here already with this account, at whatever address. One that came from another device or
 * a backup may still wait for its first sign-in.
 */
export async function findKnownServer({
  provider,
  baseUrl,
  username,
  instanceId,
  accountId,
  isSame,
}: Sought): Promise<Server | undefined> {
  const [all, connections] = await Promise.all([getServers(), listAllServerConnections()])
  const servers = all.filter((server) => server.provider === provider)
  const account = { account: accountName(username), accountId, instanceId }
  const hasAccount = (server: Server) =>
    isSameAccount(accountOf(server), account) &&
    (accountName(server.username) === account.account || accountIdOf(server) === accountId)
  const recognised = servers.filter(
    (server) =>
      addressesOf(server, connections).some((address) => normalizeSourceUrl(address) === baseUrl) ||
      (!!instanceId && instanceIdOf(server) === instanceId),
  )
  const known = recognised.find(hasAccount)
  if (known) return known
  for (const server of recognised)
    if (!(server.username && username) && !(await readLoginScope(server.uuid))) return server
  const mayBeSame = (server: Server) => hasAccount(server) && !(instanceId && instanceIdOf(server))
  if (isSame) for (const server of servers.filter(mayBeSame)) if (await isSame(server)) return server
  return undefined
}

/** Lets the server use the address that the user typed, which can be a new one. */
async function moveTo(serverUuid: string, url: string, dispatch: AppDispatch): Promise<void> {
  const { addServerConnection, updateServerConnection, setActiveServerConnection } =
    connectionEndpoints.endpoints
  const known = (await listAllServerConnections()).find(
    (connection) => connection.serverUuid === serverUuid && normalizeSourceUrl(connection.url) === url,
  )
  const { uuid: connectionUuid } = known
    ? await dispatch(
        updateServerConnection.initiate({ serverUuid, connectionUuid: known.uuid, enabled: true }),
      ).unwrap()
    : await dispatch(addServerConnection.initiate({ serverUuid, url })).unwrap()
  await dispatch(setActiveServerConnection.initiate({ serverUuid, connectionUuid })).unwrap()
}

/** Signs in to a server that is here already, at the typed address, and shows its books if they were hidden. */
export async function signInToKnownServer(
  { uuid, baseUrl, enabled }: Server,
  url: string,
  signIn: (server: Server) => Promise<boolean>,
  dispatch: AppDispatch,
): Promise<string | null> {
  if (normalizeSourceUrl(baseUrl) !== url) await moveTo(uuid, url, dispatch)
  if (!(await signIn(await getServer(uuid)))) return null
  if (enabled === 'false')
    await dispatch(serversEndpoints.endpoints.setServerEnabled.initiate({ uuid, enabled: true }))
  return uuid
}
