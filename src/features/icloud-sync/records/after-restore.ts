import { difference } from 'es-toolkit/array'
import { mapValues, pickBy } from 'es-toolkit/object'
import { db } from '#app/database/handles.ts'
import { changePreference } from '#app/database/preferences.ts'
import { isDeviceOfCloud } from '#app/features/icloud-sync/cloud-records.ts'
import { forgetPushed } from '#app/features/positions/server-sync/last-pushed.ts'
import { listVetoRows } from './link-store.ts'
import { hasSyncedLists } from './lists.ts'
import { bookKeyMaps, decodeStringArray } from './pass-helpers.ts'
import { noteRestoredStatuses, readLocalStatuses } from './statuses.ts'

type Times = Record<string, number>
export type BeforeRestore = {
  /** Lists, link groups and servers, whose deletion on one device applies to all. */
  deletable: string[]
  statuses: Record<string, string>
  /** Which book was on which list. */
  listed?: string[]
  /** The times of positions, by book. */
  places?: Times
  /** By list, the books that the backup's device had synced. Only if this one goes on where that had left off. */
  syncedLists?: Record<string, unknown>
  /** What the backup brings back stays if other devices had deleted it before this time. */
  deletableSince?: number
}

async function readPlaceTimes(): Promise<Times> {
  const rows = await db.selectFrom('position').select(['bookUuid', 'timestamp']).execute()
  return Object.fromEntries(rows.map(({ bookUuid, timestamp }) => [bookUuid, timestamp]))
}
async function readListed(): Promise<string[]> {
  const { keyByUuid, departed } = await bookKeyMaps()
  // Also those that their server lacks for now: in the backup they can be on fewer lists, or wait for their return
  const keys = new Map([...[...departed].map(([key, uuid]) => [uuid, key] as const), ...keyByUuid])
  const members = await db.selectFrom('bookToList').select(['listUuid', 'bookUuid']).execute()
  return members.map(({ listUuid, bookUuid }) => `${listUuid} ${keys.get(bookUuid)}`)
}

/** Adds to the data of earlier restores, after which no sync may have run. */
export const noteRestored = (times: Times): Promise<void> =>
  changePreference('icloudRestoredKeys', (noted) => ({ ...noted, ...times }))

/** All arguments are from the backup. */
export async function readBeforeRestore(
  syncedLists: Record<string, unknown>,
  { createdAt, deviceId = '' }: { createdAt: string; deviceId?: string },
): Promise<BeforeRestore> {
  const [lists, groups, servers, statuses, places, listed, hasSynced] = await Promise.all([
    db.selectFrom('list').select('uuid').execute(),
    db.selectFrom('bookGroup').select('uuid').execute(),
    db.selectFrom('server').select('uuid').execute(),
    readLocalStatuses(),
    readPlaceTimes(),
    readListed(),
    hasSyncedLists(),
  ])
  const deletable = [...lists, ...groups, ...servers].map(({ uuid }) => uuid)
  const goesOn = !hasSynced && (await isDeviceOfCloud(deviceId))
  const synced = goesOn && { syncedLists, deletableSince: Date.parse(createdAt) }
  return { deletable, statuses, places, listed, ...synced }
}

/** The next sync would repeat links that the user made since the last one, though the restore has undone them. */
async function forgetUndoneLinks(): Promise<void> {
  const links = await db.selectFrom('bookLink').select(['bookUuid', 'groupUuid']).execute()
  const groups = new Map(links.map(({ bookUuid, groupUuid }) => [bookUuid, groupUuid]))
  await changePreference('icloudLinkedKeys', (pairs) =>
    pickBy(pairs, (_, pair) => {
      const [group, other] = pair.split('\t').map((uuid) => groups.get(uuid))
      return group !== undefined && group === other
    }),
  )
  const vetoes = await listVetoRows()
  await changePreference('icloudLinkVetoRemovals', (removals) =>
    pickBy(removals, (_, key) => !vetoes.has(key)),
  )
}

/**
 * After a restore, its changes would look like new edits compared with the last sync. This prevents it: books that the
 * backup lacks on a list don't count as removed, unless the user had removed them before, and later statuses and positions
 * win. Restored lists, groups and servers stay, even if other devices had deleted them. But a new device goes on where the
 * backup's had left off, if both have the same cloud: there, what the others have deleted since the backup goes.
 */
export async function prepareSyncAfterRestore(
  restored: readonly string[],
  { deletable, statuses, places = {}, listed = [], syncedLists, deletableSince = Date.now() }: BeforeRestore,
): Promise<void> {
  const broughtBack = difference(restored, deletable).map((uuid) => [uuid, deletableSince])
  const restoredPlaces = Object.entries(await readPlaceTimes()).filter(
    ([uuid, time]) => places[uuid] !== time,
  )
  await noteRestored(Object.fromEntries([...broughtBack, ...restoredPlaces]))
  // Otherwise a server's later place would be ignored, as this device sent it
  await forgetPushed(restoredPlaces.map(([uuid]) => uuid))
  await forgetUndoneLinks()
  const [before, after] = [new Set(listed), new Set(await readListed())]
  const isKept = (member: string) => after.has(member) || (!syncedLists && !before.has(member))
  await changePreference('icloudListSyncedKeys', (lists) =>
    mapValues({ ...lists, ...syncedLists }, (keys, uuid) =>
      decodeStringArray(keys).filter((key) => isKept(`${uuid} ${key}`)),
    ),
  )
  await noteRestoredStatuses(statuses)
}
