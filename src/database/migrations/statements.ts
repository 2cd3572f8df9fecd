import { sql, type CreateTableBuilder, type Kysely } from 'kysely'

/*
 * Functions for migrations. Each migration runs as one transaction. After its release, it must not change, nor the
 * functions that it calls: add a new migration instead.
 */

/** Migrations work with every former schema, so no type fits. */
export type Handle = Kysely<any>

export async function run(db: Handle, ...statements: string[]) {
  for (const statement of statements) await sql.raw(statement).execute(db)
}

/** The SQL definition of each column, by name. */
type Columns = Record<string, string>

export const times = {
  created_at: 'text not null default CURRENT_TIMESTAMP',
  updated_at: 'text not null default CURRENT_TIMESTAMP',
}

type TableBuilder = CreateTableBuilder<string, string>
const asItIs = (table: TableBuilder) => table

/** `more` adds constraints. The builder is what makes a table strict. */
export async function createTable(db: Handle, name: string, columns: Columns, more = asItIs) {
  let table: TableBuilder = db.schema.createTable(name)
  for (const [column, definition] of Object.entries(columns))
    table = table.addColumn(column, sql.raw(definition))
  await more(table).execute()
}
export const ifMissing = (table: TableBuilder) => table.ifNotExists()

/** Updates `updated_at` whenever a row changes. */
export const updateTrigger = (table: string, key = 'uuid') =>
  `create trigger ${table}_trigger after update on ${table} for each row
  begin update ${table} set updated_at = CURRENT_TIMESTAMP where ${key} = old.${key}; end`

export const addColumns = (db: Handle, table: string, columns: Columns) =>
  run(
    db,
    ...Object.entries(columns).map(
      ([column, definition]) => `alter table ${table} add column ${column} ${definition}`,
    ),
  )

/** Returns an empty list when the table doesn't exist. */
export async function columnsOf(db: Handle, table: string): Promise<string[]> {
  const { rows } = await sql.raw<{ name: string }>(`pragma table_info(${table})`).execute(db)
  return rows.map(({ name }) => name)
}

export async function missingColumns(db: Handle, table: string, columns: Columns) {
  const present = await columnsOf(db, table)
  return Object.entries(columns).filter(([column]) => !present.includes(column))
}

/** Adds columns, except those that some libraries already have. */
export const addMissingColumns = async (db: Handle, table: string, columns: Columns) =>
  addColumns(db, table, Object.fromEntries(await missingColumns(db, table, columns)))

/** Drops the existing columns. A migration may be reverted in a library that never had them. */
export async function dropColumns(db: Handle, table: string, ...columns: string[]) {
  const present = await columnsOf(db, table)
  await run(
    db,
    ...columns
      .filter((column) => present.includes(column))
      .map((column) => `alter table ${table} drop column ${column}`),
  )
}

/**
 * Creates a table again, for changes that SQLite can't make in place, such as a column's type or a reference. The table
 * loses its indexes. Call `withoutForeignKeys` first, because deleting the old table would delete the rows that refer
 * to it.
 */
export async function rebuildTable(db: Handle, table: string, columns: Columns, more = asItIs) {
  // Strict tables reject an integer that was stored with a fraction
  const copies = Object.entries(columns).map(([column, definition]) =>
    definition.startsWith('integer') ? `cast(${column} as integer)` : column,
  )
  await createTable(db, `tmp_${table}`, columns, more)
  await run(
    db,
    `insert into tmp_${table} (${Object.keys(columns).join(', ')}) select ${copies.join(', ')} from ${table}`,
    `drop table ${table}`,
    `alter table tmp_${table} rename to ${table}`,
    updateTrigger(table),
  )
}

/** Applies until the end of the migration, and must be its first statement: SQLite ignores it within a transaction. */
export const withoutForeignKeys = (db: Handle) => run(db, 'pragma foreign_keys = off')

/** Sets one column of many rows with one statement. */
export async function updateEach(
  db: Handle,
  table: string,
  column: string,
  changes: { uuid: string; value: string }[],
) {
  if (!changes.length) return
  await sql`update ${sql.table(table)} set ${sql.ref(column)} = change.value ->> 'value'
    from json_each(${JSON.stringify(changes)}) change
    where ${sql.ref(`${table}.uuid`)} = change.value ->> 'uuid'`.execute(db)
}
