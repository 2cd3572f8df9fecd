import { type RawBuilder, sql } from 'kysely'
import type { Database, TableRow } from './schema.ts'

/* JSON objects and arrays within a row, so that one statement reads everything that belongs together. */

type Fields = Record<string, RawBuilder<unknown>>
type ValuesOf<Given extends Fields> = {
  [Name in keyof Given]: Given[Name] extends RawBuilder<infer Value> ? Value : never
}
/** A JSON object of these expressions. */
export const record = <Given extends Fields>(fields: Given) =>
  sql<ValuesOf<Given>>`json_object(${sql.join(
    Object.entries(fields).map(([name, value]) => sql`${sql.lit(name)}, ${value}`),
  )})`
/** Columns of a table for a record, under their own names. */
export const columns = <Table extends keyof Database, Column extends keyof TableRow<Table> & string>(
  table: Table,
  names: readonly Column[],
) =>
  Object.fromEntries(names.map((name) => [name, sql.ref(`${table}.${name}`)])) as {
    [Name in Column]: RawBuilder<TableRow<Table>[Name]>
  }
/** The record of the first row, or null. */
export const one = <T>(row: RawBuilder<T>, from: RawBuilder<unknown>) =>
  sql<T | null>`(select ${row} from ${from})`
/** The records of all rows. */
export const all = <T>(row: RawBuilder<T>, from: RawBuilder<unknown>) =>
  sql<T[]>`(select json_group_array(${row}) from ${from})`
