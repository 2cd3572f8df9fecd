import type { Kysely } from 'kysely'
import { logSkippedWrite, parentExists } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'
import type { Database, TableRow } from '#app/database/schema.ts'
import { updateRows } from '#app/database/update-rows.ts'
import { randomUUID } from '#app/platform/random.ts'

/* A universe is a group of series in a reading order. Its series are named by their key, since each source has its own row. */

export type Universe = TableRow<'universe'> & { seriesKeys: string[] }
type Handle = Kysely<Database>

const members = (handle: Handle) =>
  handle.selectFrom('universeSeries').selectAll().orderBy('position').orderBy('createdAt')
const touch = (handle: Handle, uuid: string) =>
  handle.updateTable('universe').set({ updatedAt: Date.now() }).where('uuid', '=', uuid).execute()

export async function listUniverses(): Promise<Universe[]> {
  const [universes, rows] = await Promise.all([
    db.selectFrom('universe').selectAll().orderBy('name').execute(),
    members(db).execute(),
  ])
  return universes.map((universe) => ({
    ...universe,
    seriesKeys: rows
      .filter(({ universeUuid }) => universeUuid === universe.uuid)
      .map(({ seriesKey }) => seriesKey),
  }))
}

export const getUniverse = async (uuid: string): Promise<Universe | null> =>
  (await listUniverses()).find((universe) => universe.uuid === uuid) ?? null

export const getUniverseForSeries = async (seriesKey: string): Promise<Universe | null> =>
  (await listUniverses()).find(({ seriesKeys }) => seriesKeys.includes(seriesKey)) ?? null

function validName(name: string): string {
  if (!name.trim()) throw new Error('A universe needs a name')
  return name.trim()
}

export async function createUniverse(name: string): Promise<string> {
  const uuid = randomUUID()
  const now = Date.now()
  await db
    .insertInto('universe')
    .values({ uuid, name: validName(name), createdAt: now, updatedAt: now })
    .execute()
  return uuid
}

export async function renameUniverse(uuid: string, name: string): Promise<void> {
  await updateRows(db, 'universe', { uuid }, { name: validName(name), updatedAt: Date.now() })
}

export const deleteUniverse = (uuid: string): Promise<void> =>
  db.transaction().execute(async (transaction) => {
    await transaction.deleteFrom('universeSeries').where('universeUuid', '=', uuid).execute()
    await transaction.deleteFrom('universe').where('uuid', '=', uuid).execute()
  })

/** Moves the series to the end of the universe, or with null removes it from its universe. */
export async function setSeriesUniverse(seriesKey: string, universeUuid: string | null): Promise<void> {
  if (!seriesKey) throw new Error('A series needs a name to join a universe')
  if (universeUuid === null) {
    await db.deleteFrom('universeSeries').where('seriesKey', '=', seriesKey).execute()
    return
  }
  await db.transaction().execute(async (transaction) => {
    if (!(await parentExists(transaction, { table: 'universe', uuid: universeUuid })))
      return logSkippedWrite('universe series', 'universe')
    const rows = await members(transaction).where('universeUuid', '=', universeUuid).execute()
    if (rows.some((row) => row.seriesKey === seriesKey)) return
    const position = (rows.at(-1)?.position ?? -1) + 1
    await transaction
      .insertInto('universeSeries')
      .values({ seriesKey, universeUuid, position, createdAt: Date.now() })
      .onConflict((conflict) => conflict.column('seriesKey').doUpdateSet({ universeUuid, position }))
      .execute()
    await touch(transaction, universeUuid)
  })
}

/** Numbers the series from 0 in the order that `arrange` returns; null changes nothing. */
const reorder = (universeUuid: string, arrange: (keys: string[]) => string[] | null): Promise<void> =>
  db.transaction().execute(async (transaction) => {
    const rows = await members(transaction).where('universeUuid', '=', universeUuid).execute()
    const stored = new Map(rows.map(({ seriesKey, position }) => [seriesKey, position]))
    const moved = [...(arrange([...stored.keys()]) ?? []).entries()].filter(
      ([position, key]) => stored.get(key) !== position,
    )
    for (const [position, key] of moved)
      await transaction.updateTable('universeSeries').set({ position }).where('seriesKey', '=', key).execute()
    if (moved.length) await touch(transaction, universeUuid)
  })

export const moveSeriesInUniverse = (universeUuid: string, seriesKey: string, delta: number): Promise<void> =>
  reorder(universeUuid, (keys) => {
    const from = keys.indexOf(seriesKey)
    const to = from + delta
    return from < 0 || to < 0 || to >= keys.length
      ? null
      : keys.toSpliced(from, 1).toSpliced(to, 0, seriesKey)
  })

/** Missing series follow in their current order. */
export const setUniverseSeriesOrder = (universeUuid: string, seriesKeys: readonly string[]): Promise<void> =>
  reorder(universeUuid, (keys) => [...new Set([...seriesKeys.filter((key) => keys.includes(key)), ...keys])])
