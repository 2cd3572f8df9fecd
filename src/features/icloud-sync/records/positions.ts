import { maxBy, sortBy } from 'es-toolkit/array'
import { pick } from 'es-toolkit/object'
import { isEqual } from 'es-toolkit/predicate'
import pLimit from 'p-limit'
import { logger } from '#app/core/logging/logger.ts'
import { getBookRow } from '#app/database/books/book-query.ts'
import { db } from '#app/database/handles.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import { bookKeySql, linkKeySql } from '#app/database/links/book-keys.ts'
import { vetoPairKey } from '#app/database/links/link-plans.ts'
import { listVetoPairKeys } from '#app/database/links/link-vetoes.ts'
import { getBookNamespaces, idOf, travellingKey } from '#app/database/links/travelling-keys.ts'
import { getSeedTimes } from '#app/database/positions/position-seeds.ts'
import {
  getBookPosition,
  getPositionsForBooks,
  noteReadingBegan,
  type PositionRow,
} from '#app/database/positions/positions.ts'
import {
  fetchRecord,
  fetchRecords,
  getDeviceIdentity,
  isCloudSyncOn,
  logICloudFailure,
  putRecord,
} from '#app/features/icloud-sync/cloud-records.ts'
import { storePlaceInShow } from '#app/features/podcasts/episode-progress.ts'
import { getShowUuids } from '#app/features/podcasts/queries.ts'
import {
  beginningToShare,
  meetPlaces,
  type MetPlaces,
  type PositionDecision,
  positionToShare,
  resolveDevicePositions,
  type SyncedPosition,
} from '#app/features/positions/device-rules.ts'
import { isTentative, timeHere } from '#app/features/positions/place-rules.ts'
import { placesSettled, takePlaces } from '#app/features/positions/places.ts'
import { siblingsOf } from '#app/features/positions/sibling-seeds.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'
import { audioLocatorAtFraction } from '#app/lib/publication/locator-fractions.ts'
import { type Locator, parseLocator } from '#app/lib/publication/locator.ts'
import type { CloudFields } from '#app/platform/cloud.ts'
import {
  bookKeyMaps,
  countsLine,
  decodeEntries,
  decodeStringArray,
  encodeEntries,
  numberOf,
  openNotes,
  sortedUnion,
} from './pass-helpers.ts'

const POSITION_INDEX_RECORD_NAME = 'PositionIndex'
const positionRecordName = (key: string) => `Position_${key}`

type Identity = Pick<SyncedPosition, 'deviceId' | 'deviceName'>
/**
 * `updatedAt` is when it was shared. A position from another device keeps the time at which it was read and that
 * device's id in `readBy`.
 */
type SharedPosition = SyncedPosition & {
  met: MetPlaces
  updatedAt: number
  readBy?: string
}

type ThisDevice = { identity: Identity; shows: ReadonlySet<string>; vetoes: ReadonlySet<string> }
async function thisDevice(): Promise<ThisDevice> {
  const [identity, shows, vetoes] = await Promise.all([
    getDeviceIdentity(),
    getShowUuids(),
    listVetoPairKeys(),
  ])
  return {
    identity: identity ?? { deviceId: 'unknown', deviceName: 'another device' },
    shows,
    vetoes,
  }
}

/** Returns null unless the record contains a valid position, because anything else would replace a good one. */
function positionFromRecord(record: Record<string, unknown> | null | undefined): SyncedPosition | null {
  const locator = textOrNull(record?.locator)
  if (
    !record ||
    !Number.isFinite(Number(record.progression)) ||
    !locator ||
    typeof parseLocator(locator)?.href !== 'string'
  )
    return null
  return {
    progression: Number(record.progression),
    locator,
    timestamp: numberOf(record.timestamp),
    deviceId: textOrNull(record.deviceId) ?? '',
    deviceName: textOrNull(record.deviceName) ?? 'another device',
    ...(numberOf(record.startedAt) && { startedAt: numberOf(record.startedAt) }),
    ...(decodeJsonObject(record.heardPage) && { heardPage: String(record.heardPage) }),
  }
}

/**
 * Returns the position of each device. The record itself contains the newest one, and its field `devices` the last one
 * of each device, so that a further one isn't lost behind a newer one.
 */
function sharedPositions(record: CloudFields | null | undefined): Map<string, SharedPosition> {
  const shared = decodeEntries(record?.devices, (entry): SharedPosition | null => {
    const position = positionFromRecord({ ...entry, timestamp: entry.readAt })
    const met = Object.entries(decodeJsonObject(entry.met) ?? {}).map(([id, at]) => [id, numberOf(at)])
    const readBy = textOrNull(entry.readBy)
    const carriedFrom = textOrNull(entry.carriedFrom)
    return (
      position && {
        ...position,
        met: Object.fromEntries(met),
        updatedAt: numberOf(entry.updatedAt),
        ...(readBy && { readBy }),
        ...(carriedFrom && { carriedFrom }),
      }
    )
  })
  // From a device that shares only this
  const newest = positionFromRecord(record)
  if (newest && !shared.has(newest.deviceId))
    shared.set(newest.deviceId, { ...newest, met: {}, updatedAt: newest.timestamp })
  return shared
}
const encodeShared = (shared: Map<string, SharedPosition>) =>
  encodeEntries(
    new Map(
      [...shared].map(([deviceId, { timestamp, ...position }]) => [
        deviceId,
        { ...position, readAt: timestamp },
      ]),
    ),
  )

/**
 * Returns the last position that was read on each device. One that another device has only taken over isn't new to a
 * user who has gone back from it since.
 */
function lastReadings(shared: Iterable<SharedPosition>): SharedPosition[] {
  const last = new Map<string, SharedPosition>()
  // With equal times, the device's own entry wins
  for (const place of sortBy([...shared], ['timestamp', ({ readBy }) => (readBy ? 0 : 1)])) {
    const deviceId = place.readBy ?? place.deviceId
    last.set(deviceId, { ...place, deviceId })
  }
  return [...last.values()]
}

function localPosition(row: PositionRow | undefined, { identity, shows }: ThisDevice): SyncedPosition | null {
  const position = positionToShare(row)
  if (!row || !position) return null
  // Of a show, the latest place wins: the newest episode is its first track
  const startedAt = shows.has(row.bookUuid) && Math.max(position.startedAt ?? 0, position.timestamp)
  return { ...position, ...identity, ...(startedAt && { startedAt }) }
}

/**
 * A reading that began while this device's clock was ahead keeps the beginning that the others know, though the clock
 * and the stored times have been set right since. Otherwise its later positions would count as those of an earlier
 * reading.
 */
const inSharedReading = (local: SyncedPosition, own: SyncedPosition | undefined): SyncedPosition =>
  own?.startedAt && own.startedAt > Math.max(Date.now(), local.startedAt ?? 0)
    ? { ...local, startedAt: own.startedAt }
    : local

type SeedTimes = Awaited<ReturnType<typeof getSeedTimes>>
const readSeedTimes = async (bookUuid: string) => getSeedTimes([bookUuid, ...(await siblingsOf(bookUuid))])
/** Returns whether the book was only put there, because a linked copy was read. */
const isCarried = (row: PositionRow | undefined, seedTimes: SeedTimes) =>
  !!row && seedTimes.get(row.bookUuid) === row.timestamp

/** Returns whether a restore created the position and nobody has read there since. */
const isRestored = (row: PositionRow | undefined, restored: ReadonlyMap<string, number>) =>
  !!row && restored.get(row.bookUuid) === row.timestamp

function resolve(
  key: string,
  row: PositionRow | undefined,
  record: CloudFields | null | undefined,
  device: ThisDevice,
  restored: ReadonlyMap<string, number>,
  seedTimes: SeedTimes,
): PositionDecision {
  const shared = sharedPositions(record)
  // The place of a book with which this one was wrongly linked isn't one of this book
  const isOfThisBook = ({ carriedFrom }: SharedPosition) =>
    !carriedFrom || !device.vetoes.has(vetoPairKey(idOf(key), carriedFrom))
  const places = lastReadings([...shared.values()].filter(isOfThisBook))
  const { deviceId } = device.identity
  const own = shared.get(deviceId)
  const met = own?.met ?? {}
  const local = localPosition(row, device)
  const isKnown = ({ updatedAt }: SharedPosition) => updatedAt > (local?.timestamp ?? 0)
  if (local && !(isRestored(row, restored) && places.some(isKnown)))
    return resolveDevicePositions(inSharedReading(local, own), places, met, deviceId, {
      isCarried: isCarried(row, seedTimes),
    })
  // What this device shared before it lost the position counts like that of another device
  return resolveDevicePositions(null, own && isOfThisBook(own) ? [...places, own] : places, met, null)
}
const openRestored = () => openNotes<number>('icloudRestoredKeys')

/** Returns the id of the copy that was read, if the book was only put at the position because of it. */
async function sourceOf(bookUuid: string, { timestamp }: SyncedPosition): Promise<string | null> {
  const source = await db
    .selectFrom('positionSeed')
    .innerJoin('book', 'book.uuid', 'fromBookUuid')
    .select(linkKeySql.as('id'))
    .where('bookUuid', '=', bookUuid)
    .where('settledAt', '=', timestamp)
    .executeTakeFirst()
  return source?.id ?? null
}

async function readBook(bookUuid: string) {
  const [book, row, device] = await Promise.all([
    db
      .selectFrom('book')
      .select(['serverUuid', bookKeySql.as('bookKey')])
      .where('uuid', '=', bookUuid)
      .executeTakeFirst(),
    getBookPosition(bookUuid),
    thisDevice(),
  ])
  return { key: book && travellingKey(book, await getBookNamespaces()), row, device }
}

/** Runs pushes and index updates one after another, so that none writes outdated data. */
const inTurn = pLimit(1)
const indexedKeys = new Set<string>()

async function ensurePositionsIndexed(keys: readonly string[]): Promise<void> {
  if (keys.every((key) => indexedKeys.has(key))) return
  const listed = decodeStringArray((await fetchRecord(POSITION_INDEX_RECORD_NAME))?.bookKeys)
  const bookKeys = sortedUnion(listed, keys)
  if (bookKeys.length > listed.length)
    await putRecord(POSITION_INDEX_RECORD_NAME, POSITION_INDEX_RECORD_NAME, {
      bookKeys: JSON.stringify(bookKeys),
      updatedAt: Date.now(),
    })
  for (const key of bookKeys) indexedKeys.add(key)
}

/** Compares a position with the record, to share it. */
function prepareShare(stored: SyncedPosition, record: CloudFields | null | undefined) {
  const { deviceId } = stored
  const shared = sharedPositions(record)
  const own = shared.get(deviceId)
  const isShared =
    own?.timestamp === stored.timestamp &&
    own.locator === stored.locator &&
    own.heardPage === stored.heardPage
  const readElsewhere = lastReadings(shared.values()).filter((place) => place.deviceId !== deviceId)
  const local = inSharedReading(stored, own)
  const met = meetPlaces(local, own, readElsewhere, own?.met ?? {})
  const startedAt = beginningToShare(local, [...shared.values()], met)
  // A new reading counts only once it has settled, possibly after its position was shared
  const isKnown = isShared && (own.startedAt ?? 0) === startedAt && isEqual(met, own.met)
  const beganAnew = startedAt !== (stored.startedAt ?? 0)
  return { shared, own, isShared, isKnown, met, startedAt, beganAnew }
}

/** Positions that this device has already shared are kept. For `readBy`, see `SharedPosition`. */
async function pushPosition(
  bookUuid: string,
  key: string,
  stored: SyncedPosition,
  record: CloudFields | null | undefined,
  { readBy, carriedFrom }: { readBy?: string; carriedFrom: string | null },
): Promise<void> {
  const { deviceId } = stored
  const { shared, own, isShared, isKnown, met, startedAt, beganAnew } = prepareShare(stored, record)
  const local = startedAt ? { ...stored, startedAt } : stored
  if (beganAnew) await noteReadingBegan(bookUuid, startedAt)
  if (isKnown) return
  const reader = isShared ? own?.readBy : readBy
  shared.delete(deviceId)
  const others = [...shared.values()]
  shared.set(deviceId, {
    ...local,
    ...(reader && reader !== deviceId && { readBy: reader }),
    ...(carriedFrom && { carriedFrom }),
    met,
    updatedAt: Math.max(Date.now(), (own?.updatedAt ?? 0) + 1),
  })
  const newest = maxBy<SyncedPosition>([...others, local], ({ timestamp }) => timestamp)!
  await putRecord(positionRecordName(key), 'Position', {
    ...pick(newest, ['progression', 'locator', 'timestamp', 'deviceId', 'deviceName']),
    devices: encodeShared(shared),
  })
}

/** Returns the key under which the position is shared, or null if it can't be. */
const pushOwnProgress = (bookUuid: string, taken?: SyncedPosition): Promise<string | null> =>
  inTurn(async () => {
    try {
      if (!(await isCloudSyncOn())) return null
      const { key, row, device } = await readBook(bookUuid)
      const local = localPosition(row, device)
      if (!key || !local || isTentative(row!)) return null
      const carriedFrom = await sourceOf(bookUuid, local)
      const readBy = taken?.timestamp === local.timestamp ? taken.deviceId : undefined
      const record = await fetchRecord(positionRecordName(key))
      await pushPosition(bookUuid, key, local, record, { readBy, carriedFrom })
      return key
    } catch (error) {
      logICloudFailure('progress', '[icloud-sync] pushProgressForBook failed', error)
      return null
    }
  })
const indexPositions = (keys: readonly string[]): Promise<void> => inTurn(() => ensurePositionsIndexed(keys))

/**
 * Shares this device's position, and those of the linked copies, which have moved along: an older one could be further
 * on, and would win. Returns true when the cloud then has it. Never rejects.
 */
export async function pushProgressForBook(bookUuid: string): Promise<boolean> {
  try {
    if (!(await isCloudSyncOn())) return false
    await placesSettled()
    const pushed = []
    for (const copy of [bookUuid, ...(await siblingsOf(bookUuid))]) pushed.push(await pushOwnProgress(copy))
    const keys = pushed.flatMap((key) => key ?? [])
    await indexPositions(keys)
    return keys.length > 0
  } catch (error) {
    logICloudFailure('progress', '[icloud-sync] pushProgressForBook failed', error)
    return false
  }
}

export type PositionPullResult =
  | { status: 'resolved'; decision: PositionDecision }
  | { status: 'unsyncable' | 'disabled' | 'failed' }

/** Decides whether to use the cloud's position, but writes nothing. Never rejects. */
export async function pullProgressForBook(bookUuid: string): Promise<PositionPullResult> {
  try {
    const { key, row, device } = await readBook(bookUuid)
    if (!key) return { status: 'unsyncable' }
    if (!(await isCloudSyncOn())) return { status: 'disabled' }
    const [record, restored, seedTimes] = await Promise.all([
      fetchRecord(positionRecordName(key)),
      openRestored(),
      readSeedTimes(bookUuid),
    ])
    return { status: 'resolved', decision: resolve(key, row, record, device, restored, seedTimes) }
  } catch (error) {
    logICloudFailure('progress', '[icloud-sync] pullProgressForBook failed', error)
    return { status: 'failed' }
  }
}

/** Finds the track of a position from a device that has only the share of the book, as it never opened this copy. */
async function withTrack(bookUuid: string, place: Locator, progression: number): Promise<Locator> {
  if (place.href) return place
  const { audiobook, ebook } = (await getBookRow(bookUuid)) ?? {}
  return (!ebook && audioLocatorAtFraction(progression, audiobook?.manifest?.readingOrder)) || place
}

/** Stores the position with its remote time, unless this device now has one that wins. */
export async function applyRemotePosition(bookUuid: string, remote: SyncedPosition): Promise<boolean> {
  const { locator, deviceName, progression, startedAt, heardPage } = remote
  const at = timeHere(remote.timestamp)
  const place = parseLocator(locator)
  if (!place) return false
  const [device, restored, seedTimes] = await Promise.all([
    thisDevice(),
    openRestored(),
    readSeedTimes(bookUuid),
  ])
  let taken
  try {
    taken = await takePlaces({
      entries: [{ bookUuid, locator: await withTrack(bookUuid, place, progression), heardPage }],
      at,
      ...(startedAt && { startedAt }),
      // This device can get back its own place, as after a book returns
      source: remote.deviceId === device.identity.deviceId ? null : deviceName,
      guard: {
        bookUuids: [bookUuid],
        holds([row]) {
          const local = localPosition(row, device)
          if (!local || isRestored(row, restored)) return true
          return (
            resolveDevicePositions(local, [remote], {}, local.deviceId, {
              isCarried: isCarried(row, seedTimes),
            }).action === 'take-remote'
          )
        },
      },
    })
  } catch (error) {
    logICloudFailure('progress', '[icloud-sync] applyRemotePosition failed', error)
    return false
  }
  if (taken && device.shows.has(bookUuid)) await storePlaceInShow(bookUuid, place, at)
  if (taken)
    logger.info(
      `[icloud-sync] applied remote position for ${bookUuid} (${Math.round(progression * 100)}% from ${deviceName})`,
    )
  // If the user goes back from here, the position must not be applied again. It isn't taken if this copy has already
  // followed a linked one there
  await pushOwnProgress(bookUuid, { ...remote, timestamp: at })
  return taken
}

/**
 * Compares all positions of this device and of the cloud's index with their records: pulls those that are ahead and
 * pushes those that are newer. The open book and its copies are left to `pullBookProgress`, which notifies the reader.
 */
export async function runProgressReconcileSweep(openBookUuid: () => string | null | undefined) {
  const [{ keyByUuid }, index, device, restored] = await Promise.all([
    bookKeyMaps(),
    fetchRecord(POSITION_INDEX_RECORD_NAME),
    thisDevice(),
    openRestored(),
  ])
  const uuids = [...keyByUuid.keys()]
  const [positions, seedTimes] = await Promise.all([getPositionsForBooks(uuids), getSeedTimes(uuids)])
  const rows = new Map(positions.map((row) => [row.bookUuid, row]))
  const listed = new Set(decodeStringArray(index?.bookKeys))
  const books = [...keyByUuid].filter(([uuid, key]) => rows.has(uuid) || listed.has(key))
  const records = await fetchRecords(books.map(([, key]) => positionRecordName(key)))

  const counts = { checked: books.length, pushed: 0, applied: 0 }
  const placedKeys: string[] = []
  for (const [bookUuid, key] of books) {
    const record = records.get(positionRecordName(key))
    const row = rows.get(bookUuid)
    const decision = resolve(key, row, record, device, restored, seedTimes)
    const local = localPosition(row, device)
    const isOpen = async () => {
      const open = openBookUuid()
      return !!open && [open, ...(await siblingsOf(open))].includes(bookUuid)
    }
    if (decision.action === 'take-remote') {
      if (await isOpen()) logger.info(`[icloud-sync] skipped remote position for open book ${bookUuid}`)
      else if (await applyRemotePosition(bookUuid, decision.remote)) counts.applied++
    } else if (local) {
      const { isKnown, beganAnew } = prepareShare(local, record)
      // It reads both again, as the book may have been read on since the sweep began
      if ((!isKnown || beganAnew) && (await pushOwnProgress(bookUuid)) && !isKnown) counts.pushed++
      placedKeys.push(key)
    }
    if (restored.has(bookUuid) && !(await isOpen())) restored.delete(bookUuid)
  }
  await restored.save()
  await indexPositions(placedKeys)
  logger.info(`[icloud-sync] progress sweep: ${countsLine(counts)}`)
  return counts
}
