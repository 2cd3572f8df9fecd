import { type Kysely, type RawBuilder, sql } from 'kysely'
import type { Database, NewTableRow } from './schema.ts'

/** For `insertRows`: rows that are there already stay as they are. */
export const orSkip: RawBuilder<unknown> = sql`on conflict do nothing`

/**
 * Any number of rows with one statement and one parameter. A column that a row lacks gets its default, so rows travel
 * with those of the same columns.
 */
export async function insertRows<Table extends keyof Database>(
  handle: Kysely<Database>,
  table: Table,
  rows: readonly NewTableRow<Table>[],
  onConflict: RawBuilder<unknown> = sql``,
): Promise<void> {
  const shapes = new Map<string, { columns: string[]; values: unknown[][] }>()
  for (const row of rows) {
    const given = Object.entries(row).filter(([, value]) => value !== undefined)
    const columns = given.map(([column]) => column)
    const shape = shapes.get(columns.join()) ?? { columns, values: [] }
    shapes.set(columns.join(), shape)
    shape.values.push(given.map(([, value]) => value))
  }
  for (const { columns, values } of shapes.values())
    await sql`insert into ${sql.table(table)} (${sql.join(columns.map((column) => sql.ref(column)))})
      select ${sql.join(columns.map((_, at) => sql`value ->> ${sql.lit(at)}`))} from json_each(${JSON.stringify(values)})
      where true ${onConflict}`.execute(handle)
}
