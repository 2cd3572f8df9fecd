import { sql } from 'kysely'
import { randomUUID } from '#app/platform/random.ts'
import type { Handle } from './statements.ts'

type Values = Record<string, unknown>

export async function insertPreferences(db: Handle, values: Values) {
  const rows = Object.entries(values).map(([name, value]) => ({
    uuid: randomUUID(),
    name,
    value: JSON.stringify(value),
  }))
  await db.insertInto('preferences').values(rows).execute()
}

/** Inserts the preferences that have no row yet. */
export async function insertMissingPreferences(db: Handle, values: Values) {
  const rows = await db
    .selectFrom('preferences')
    .select('name')
    .where('name', 'in', Object.keys(values))
    .execute()
  const present = new Set(rows.map(({ name }) => name))
  const missing = Object.entries(values).filter(([name]) => !present.has(name))
  if (missing.length) await insertPreferences(db, Object.fromEntries(missing))
}

export const hasPreference = async (db: Handle, name: string) =>
  (await db.selectFrom('preferences').select('uuid').where('name', '=', name).executeTakeFirst()) !==
  undefined

/** Objects and arrays are already parsed, everything else is JSON text. Damaged values count as missing. */
export function decodeJson(value: unknown): unknown {
  if (typeof value !== 'string') return value ?? undefined
  try {
    return JSON.parse(value)
  } catch {
    return undefined
  }
}

/** Reads a preference, whose value can have any form. If there are several rows with its name, the last one is valid. */
export async function readPreference(db: Handle, name: string): Promise<unknown> {
  const row = await db
    .selectFrom('preferences')
    .select('value')
    .where('name', '=', name)
    .orderBy(sql`rowid`, 'desc')
    .executeTakeFirst()
  return decodeJson(row?.value)
}

export async function writePreference(db: Handle, name: string, value: unknown) {
  const { numUpdatedRows } = await db
    .updateTable('preferences')
    .set({ value: JSON.stringify(value) })
    .where('name', '=', name)
    .executeTakeFirst()
  if (!numUpdatedRows) await insertPreferences(db, { [name]: value })
}

/** Returns undefined when the list is missing or damaged. Damaged themes are left out. */
export async function readThemes<Theme extends { name: string }>(db: Handle): Promise<Theme[] | undefined> {
  const themes = await readPreference(db, 'colorThemes')
  return Array.isArray(themes) ? themes.filter((theme) => theme?.name) : undefined
}

export async function deletePreferences(db: Handle, ...names: string[]) {
  await db.deleteFrom('preferences').where('name', 'in', names).execute()
}
