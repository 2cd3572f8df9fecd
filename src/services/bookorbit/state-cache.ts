import { sql } from 'kysely'
import { insertIfParentsExist } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'

/* Stores small JSON values for each server and remote book. Book id 0 is the whole server. */

/** Returns null when there is no entry. */
export async function readOrbitCache(serverUuid: string, bookId: number, kind: string): Promise<unknown> {
  const row = await db
    .selectFrom('bookorbitState')
    // Only lists and objects are converted from JSON, so the value is wrapped in a list
    .select(sql<[unknown]>`'[' || data || ']'`.as('wrapped'))
    .where('serverUuid', '=', serverUuid)
    .where('bookId', '=', bookId)
    .where('kind', '=', kind)
    .executeTakeFirst()
  return row?.wrapped[0] ?? null
}

/** Stores nothing when the server has been deleted. */
export async function writeOrbitCache(
  serverUuid: string,
  bookId: number,
  kind: string,
  value: unknown,
): Promise<void> {
  const data = JSON.stringify(value)
  await insertIfParentsExist(db, 'bookorbitState', { serverUuid, bookId, kind, data }, [
    { table: 'server', uuid: serverUuid },
  ])
    .onConflict((conflict) => conflict.columns(['serverUuid', 'bookId', 'kind']).doUpdateSet({ data }))
    .execute()
}
