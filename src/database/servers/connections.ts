import { sql } from 'kysely'
import { db } from '#app/database/handles.ts'
import type { Flag, TableRow, TableRowChange } from '#app/database/schema.ts'
import { updateRows } from '#app/database/update-rows.ts'
import { randomUUID } from '#app/platform/random.ts'

/** One of the addresses at which a server can be reached, with its last known health. */
export type ServerConnection = TableRow<'serverConnection'>

const selectConnections = () =>
  db
    .selectFrom('serverConnection')
    .selectAll()
    .orderBy('serverUuid')
    .orderBy('priority')
    .orderBy('createdAt')
    .orderBy(sql`rowid`)
const getConnection = (uuid: string) => selectConnections().where('uuid', '=', uuid).executeTakeFirstOrThrow()

export const listAllServerConnections = (): Promise<ServerConnection[]> => selectConnections().execute()
export const listServerConnections = (serverUuid: string): Promise<ServerConnection[]> =>
  selectConnections().where('serverUuid', '=', serverUuid).execute()

export async function getActiveServerConnection(serverUuid: string): Promise<ServerConnection | undefined> {
  const enabled = (await listServerConnections(serverUuid)).filter((row) => row.enabled === 'true')
  return enabled.find((row) => row.isActive === 'true') ?? enabled[0]
}

type Address = { serverUuid: string; url: string; healthCheckUrl?: string | null }

/** Throws when the server has that address already. */
export async function createServerConnection({
  isActive = 'false',
  ...connection
}: Address & {
  label?: string | null
  enabled?: Flag
  priority?: number
  isActive?: Flag
}): Promise<ServerConnection> {
  const uuid = randomUUID()
  await db
    .insertInto('serverConnection')
    .values({ ...connection, uuid, isActive })
    .execute()
  return getConnection(uuid)
}

export async function updateServerConnection(
  uuid: string,
  changes: TableRowChange<'serverConnection'>,
): Promise<ServerConnection> {
  if (Object.values(changes).some((value) => value !== undefined))
    await db.updateTable('serverConnection').set(changes).where('uuid', '=', uuid).execute()
  return getConnection(uuid)
}

export async function deleteServerConnection(uuid: string): Promise<void> {
  await db.deleteFrom('serverConnection').where('uuid', '=', uuid).execute()
}

/** Also switches the connection on. One statement, so that no reader sees two active rows or none. */
export async function setActiveServerConnection({
  serverUuid,
  connectionUuid,
}: {
  serverUuid: string
  connectionUuid: string
}): Promise<void> {
  await db
    .updateTable('serverConnection')
    .set({
      isActive: sql`iif(uuid = ${connectionUuid}, 'true', 'false')`,
      enabled: sql`iif(uuid = ${connectionUuid}, 'true', enabled)`,
    })
    .where('serverUuid', '=', serverUuid)
    .execute()
}

/** Makes the address the server's first and active one. A row that exists keeps its label and health. */
export async function upsertPrimaryServerConnection({ serverUuid, url }: Address): Promise<ServerConnection> {
  const primary = { enabled: 'true', isActive: 'true', priority: 0 } as const
  await db.transaction().execute(async (transaction) => {
    await updateRows(transaction, 'serverConnection', { serverUuid }, { isActive: 'false' })
    await transaction
      .insertInto('serverConnection')
      .values({ ...primary, uuid: randomUUID(), serverUuid, url })
      .onConflict((conflict) => conflict.columns(['serverUuid', 'url']).doUpdateSet(primary))
      .execute()
  })
  return selectConnections()
    .where('serverUuid', '=', serverUuid)
    .where('url', '=', url)
    .executeTakeFirstOrThrow()
}

/** After a 401: the sign-in is the same at every address. */
export async function storeRefusal(
  serverUuid: string,
  lastStatus: 'auth_failed' | 'no_access',
  lastError: string,
): Promise<void> {
  await db
    .updateTable('serverConnection')
    .set({
      lastStatus,
      lastHttpStatus: 401,
      lastError,
      lastCheckedAt: new Date().toISOString(),
      consecutiveSuccesses: 0,
    })
    .where('serverUuid', '=', serverUuid)
    .execute()
}
