import { difference } from 'es-toolkit/array'
import { db } from '#app/database/handles.ts'
import { changePreference } from '#app/database/preferences.ts'
import { bookKeyMaps, decodeStringArray } from './pass-helpers.ts'
import { noteRestoredStatuses, readLocalStatuses } from './statuses.ts'

type Times = Record<string, number>
export type BeforeRestore = {
  deletable: string[]
  statuses: Record<string, string>
  /** By book. */
  places?: Times
}

async function readPlaceTimes(): Promise<Times> {
  const rows = await db.selectFrom('position').select(['bookUuid', 'timestamp']).execute()
  return Object.fromEntries(rows.map(({ bookUuid, timestamp }) => [bookUuid, timestamp]))
}
/** Adds to what earlier restores brought back, as no sync may have run since. */
export const noteRestored = (times: Times): Promise<void> =>
  changePreference('icloudRestoredKeys', (noted) => ({ ...noted, ...times }))

/** Of lists and link groups: what is deleted on one device goes from all. */
export async function readBeforeRestore(): Promise<BeforeRestore> {
  const [lists, groups, statuses, places] = await Promise.all([
    db.selectFrom('list').select('uuid').execute(),
    db.selectFrom('bookGroup').select('uuid').execute(),
    readLocalStatuses(),
    readPlaceTimes(),
  ])
  return { deletable: [...lists, ...groups].map(({ uuid }) => uuid), statuses, places }
}

/**
 * Compared with the last sync, what a restore changed would look like edits of now. So books that the backup lacks on a
 * list don't count as taken off it, and later statuses and places win. What the restore brought back stays, though other devices
 * deleted it earlier.
 */
export async function prepareSyncAfterRestore(
  restored: readonly string[],
  { deletable, statuses, places = {} }: BeforeRestore,
): Promise<void> {
  const broughtBack = difference(restored, deletable)
  const now = Date.now()
  const restoredPlaces = Object.entries(await readPlaceTimes()).filter(
    ([uuid, time]) => places[uuid] !== time,
  )
  await noteRestored(Object.fromEntries([...broughtBack.map((uuid) => [uuid, now]), ...restoredPlaces]))
  const { keyByUuid, uuidByKey } = await bookKeyMaps()
  const members = await db.selectFrom('bookToList').select(['listUuid', 'bookUuid']).execute()
  const listed = new Set(members.map(({ listUuid, bookUuid }) => `${listUuid} ${keyByUuid.get(bookUuid)}`))
  await changePreference('icloudListSyncedKeys', (lists) =>
    Object.fromEntries(
      Object.entries(lists).map(([uuid, keys]) => [
        uuid,
        decodeStringArray(keys).filter((key) => !uuidByKey.has(key) || listed.has(`${uuid} ${key}`)),
      ]),
    ),
  )
  await noteRestoredStatuses(statuses)
}
