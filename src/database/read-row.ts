import type { Kysely } from 'kysely'
import { db } from './handles.ts'
import { hasKeys } from './has-keys.ts'
import type { Database, TableRow, TableRowChange } from './schema.ts'

/** Reads a few columns of the row with these keys: `readRow('ebook', { bookUuid }, 'manifest')`. */
export const readRow = <Table extends keyof Database, Column extends keyof TableRow<Table> & string>(
  table: Table,
  keys: TableRowChange<Table>,
  ...columns: Column[]
) =>
  (db as Kysely<any>)
    .selectFrom(table as string)
    .select(columns)
    .where(hasKeys(keys))
    .executeTakeFirst() as Promise<Pick<TableRow<Table>, Column> | undefined>
