import { sql } from 'kysely'
import { insertIfParentsExist } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'

/* Small JSON values for each server and remote book. Book id 0 stands for the whole server. */

/** Returns null when there is no entry. */
export async function readOrbitCache(serverUuid: string, bookId: number, kind: string): Promise<unknown> {
  const row = await db
    .selectFrom('bookorbitState')
    // rows are converted from JSON only for lists and objects, so a number is wrapped in a list
    .select(sql<[unknown]>`'[' || data || ']'`.as('wrapped'))
    .where('serverUuid', '=', serverUuid)
    .where('bookId', '=', bookId)
    .where('kind', '=', kind)
    .executeTakeFirst()
  return row?.wrapped[0] ?? null
}

/** Stores nothing when the server was deleted meanwhile. */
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
