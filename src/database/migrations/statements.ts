import { sql, type CreateTableBuilder, type Kysely } from 'kysely'

/*
 * Each step runs as one transaction with the note that it ran. Once released, a step and what it calls stay as they are:
 * a new wish is a new step.
 */

/** Migrations see every shape that the database ever had, so no type fits them all. */
export type Handle = Kysely<any>

export async function run(db: Handle, ...statements: string[]) {
  for (const statement of statements) await sql.raw(statement).execute(db)
}

/** Name and definition of each column, as SQL has them. */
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

/** Every change of a row renews its `updated_at`. */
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

/** None when there is no such table. */
export async function columnsOf(db: Handle, table: string): Promise<string[]> {
  const { rows } = await sql.raw<{ name: string }>(`pragma table_info(${table})`).execute(db)
  return rows.map(({ name }) => name)
}

export async function missingColumns(db: Handle, table: string, columns: Columns) {
  const present = await columnsOf(db, table)
  return Object.entries(columns).filter(([column]) => !present.includes(column))
}

/** For libraries that had a column before its step came. */
export const addMissingColumns = async (db: Handle, table: string, columns: Columns) =>
  addColumns(db, table, Object.fromEntries(await missingColumns(db, table, columns)))

/** Those that are there. A step may be taken back on a library that never had them. */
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
 * For what SQLite can't alter in place: a column's type, a reference. Indexes of the table are lost. Comes after
 * `withoutForeignKeys`, or dropping the old table would delete what refers to it.
 */
export async function rebuildTable(db: Handle, table: string, columns: Columns, more = asItIs) {
  // Strict tables refuse a whole number that was kept with a fraction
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

/** Holds to the end of the step, and must come first in it: within a transaction SQLite ignores it. */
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
