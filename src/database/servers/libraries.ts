import { logger } from '#app/core/logging/logger.ts'
import { insertIfParentsExist, parentExists, wroteRow } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'
import { reelectGroupsTouchingServer } from '#app/database/links/primary-election.ts'
import type { NewTableRow, ServerProvider, TableRow } from '#app/database/schema.ts'
import { updateRows } from '#app/database/update-rows.ts'
import { randomUUID } from '#app/platform/random.ts'
import { PROVIDER_FACTS } from './provider-facts.ts'

/** A part of a server's catalog that the user can switch on and off. */
export type ServerLibrary = TableRow<'serverLibrary'>

const selectLibraries = () =>
  db.selectFrom('serverLibrary').selectAll().orderBy('serverUuid').orderBy('label')
export const listAllServerLibraries = (): Promise<ServerLibrary[]> => selectLibraries().execute()
export const listServerLibraries = (serverUuid: string): Promise<ServerLibrary[]> =>
  selectLibraries().where('serverUuid', '=', serverUuid).execute()

/** A sync may still be running when its server is deleted. */
export async function insertServerLibraryIfServerExists(
  row: NewTableRow<'serverLibrary'>,
  caller: string,
): Promise<'inserted' | 'exists' | 'server-missing'> {
  const server = { table: 'server', uuid: row.serverUuid } as const
  const result = await insertIfParentsExist(db, 'serverLibrary', row, [server])
    .onConflict((conflict) => conflict.columns(['serverUuid', 'key']).doNothing())
    .executeTakeFirst()
  if (wroteRow(result)) return 'inserted'
  if (await parentExists(db, server)) return 'exists'
  logger.warn(
    `[serverLibraries] ${caller}: skipped library insert, server ${row.serverUuid} no longer exists`,
  )
  return 'server-missing'
}

export async function ensureDefaultServerLibraries({
  serverUuid,
  provider,
}: {
  serverUuid: string
  provider: ServerProvider
}): Promise<ServerLibrary[]> {
  const library = PROVIDER_FACTS[provider].library
  if (!library) return []
  const existing = await listServerLibraries(serverUuid)
  if (existing.some(({ key }) => key === library.key)) return existing
  await insertServerLibraryIfServerExists(
    { ...library, uuid: randomUUID(), serverUuid },
    'ensureDefaultServerLibraries',
  )
  return listServerLibraries(serverUuid)
}

export async function setServerLibraryEnabled({
  uuid,
  enabled,
}: {
  uuid: string
  enabled: boolean
}): Promise<ServerLibrary> {
  await updateRows(db, 'serverLibrary', { uuid }, { enabled: `${enabled}` })
  const library = await selectLibraries().where('uuid', '=', uuid).executeTakeFirstOrThrow()
  await reelectGroupsTouchingServer(library.serverUuid)
  return library
}
