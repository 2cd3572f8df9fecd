import type { Kysely, UpdateObject } from 'kysely'
import { hasKeys } from './has-keys.ts'
import type { Database, TableRowChange } from './schema.ts'

/** Changes the rows with these keys: `updateRows(db, 'ebook', { bookUuid }, { positions: null })`. */
export const updateRows = <Table extends keyof Database>(
  handle: Kysely<Database>,
  table: Table,
  keys: TableRowChange<Table>,
  changes: UpdateObject<Database, Table>,
): Promise<unknown> =>
  (handle as Kysely<any>)
    .updateTable(table as string)
    .set(changes)
    .where(hasKeys(keys))
    .execute()
