import { type Expression, type Kysely, type SqlBool, sql } from 'kysely'
import { logger } from '#app/core/logging/logger.ts'
import type { Database, NewTableRow } from './schema.ts'

/** A row that a write belongs to. It can have been deleted while the work for it was running. */
export type Parent = { table: keyof Database; uuid: string }

const hasParent = ({ table, uuid }: Parent): Expression<SqlBool> =>
  sql<SqlBool>`exists (select 1 from ${sql.table(table)} where "uuid" = ${uuid})`

/**
 * Inserts rows, but nothing when a parent row has been deleted. The check is part of the statement, so no deletion can
 * happen in between.
 */
export function insertIfParentsExist<Table extends keyof Database>(
  handle: Kysely<Database>,
  table: Table,
  values: NewTableRow<Table>,
  parents: readonly Parent[],
) {
  if (!parents.length) throw new Error('insertIfParentsExist needs at least one parent row')
  const given = Object.entries(values).filter(([, value]) => value !== undefined)
  const row = sql.join(given.map(([, value]) => sql`${value}`))
  const condition = sql.join(parents.map(hasParent), sql` and `)
  return handle
    .insertInto(table)
    .columns(given.map(([column]) => column) as never)
    .expression(sql`select ${row} where ${condition}` as never)
}
export async function parentExists(handle: Kysely<Database>, { table, uuid }: Parent): Promise<boolean> {
  // Every parent table has this column
  const parents = handle.selectFrom(table as 'book').select('uuid')
  return (await parents.where('uuid', '=', uuid).limit(1).executeTakeFirst()) !== undefined
}

type Written = { numInsertedOrUpdatedRows?: bigint; numUpdatedRows?: bigint }
export const wroteRow = (result: Written): boolean =>
  Number(result.numInsertedOrUpdatedRows ?? result.numUpdatedRows ?? 0) > 0
/** Logs a write that was skipped because its book or server is gone, which is no error. */
export const logSkippedWrite = (operation: string, table: keyof Database): void =>
  logger.warn(`[db] ${operation}: skipped, the ${table} row is gone`)
