import { maxBy } from 'es-toolkit/array'
import { parseTotalProgression } from '#app/database/shelves/completion.ts'
import { isOnlyLook, type PlaceRow } from './place-rules.ts'
import { MAX_FUTURE_SKEW_MS } from './server-sync/server-rules.ts'

/*
 * Rules for devices that sync through a cloud folder. Each one publishes its position, and remembers the positions of
 * the others that it has seen. Of those that are new to this device, the furthest is used; one that it had seen was
 * passed or left on purpose. When a book is started again, older positions no longer count.
 */

export type SyncedPosition = {
  progression: number
  /** JSON text. */
  locator: string
  timestamp: number
  deviceId: string
  deviceName: string
  /** When this reading began. Missing for the first. */
  startedAt?: number
  /** JSON text. Only of a recording. */
  heardPage?: string
  /** The id of the linked copy that was read, if this one was only put there because of it. */
  carriedFrom?: string
}
export type PositionDecision =
  | { action: 'keep-local'; reason: string }
  | { action: 'take-remote'; reason: string; remote: SyncedPosition }
/** By device, the time of its latest place that this one has met. */
export type MetPlaces = Readonly<Record<string, number>>

/** The place further into the book wins, whatever their times. */
function resolvePosition(
  local: SyncedPosition | null,
  remote: SyncedPosition | null,
  thisDeviceId: string | null,
): PositionDecision {
  if (!remote) return { action: 'keep-local', reason: 'no remote position' }
  if (!local) return { action: 'take-remote', reason: 'no local position', remote }
  if (remote.deviceId === thisDeviceId)
    return { action: 'keep-local', reason: 'own record, the local database is what wrote it' }
  return remote.progression > local.progression
    ? { action: 'take-remote', reason: 'remote is ahead', remote }
    : { action: 'keep-local', reason: 'remote is behind local' }
}

/** A place settles a millisecond after it was read, and is then carried over to the linked copies. */
const isSameMoment = (a: SyncedPosition, b: SyncedPosition) => Math.abs(a.timestamp - b.timestamp) <= 1

/** `isCarried`: this copy was only put at `local`, because a linked one was read. */
export function resolveDevicePositions(
  local: SyncedPosition | null,
  remotes: readonly SyncedPosition[],
  met: MetPlaces,
  thisDeviceId: string | null,
  { now = Date.now(), isCarried = false } = {},
): PositionDecision {
  const beganAt = Math.max(
    0,
    ...[...remotes, ...(local ? [local] : [])].map(({ startedAt = 0 }) => startedAt),
  )
  // The clocks of two devices can differ
  const isCurrent = ({ timestamp, startedAt = 0 }: SyncedPosition) =>
    Math.max(timestamp, startedAt) >= beganAt
  const isNew = ({ deviceId, timestamp }: SyncedPosition) => {
    const metAt = met[deviceId] ?? 0
    // That device's clock was ahead and has been set right since
    const isCorrected = metAt > now + MAX_FUTURE_SKEW_MS && timestamp <= now + MAX_FUTURE_SKEW_MS
    return timestamp > metAt || isCorrected
  }
  const isOfThisMoment = (remote: SyncedPosition) => local !== null && isSameMoment(remote, local)
  // The place that was read is the most exact. Next is the one to which the same device moved a linked copy, a millisecond
  // later. Devices that got the place move theirs at its own time, and may only know the share of the book
  const isCloser = ({ carriedFrom, timestamp }: SyncedPosition) =>
    isCarried && (!carriedFrom || timestamp > (local?.timestamp ?? 0))
  const fresh = remotes.filter(
    (remote) =>
      remote.deviceId !== thisDeviceId &&
      isCurrent(remote) &&
      isNew(remote) &&
      (!isOfThisMoment(remote) || isCloser(remote)),
  )
  const closer = fresh.find(isOfThisMoment)
  if (closer) return { action: 'take-remote', reason: 'the same moment, told more exactly', remote: closer }
  const furthest = maxBy(fresh, ({ progression }) => progression)
  return resolvePosition(
    local && isCurrent(local) ? local : null,
    furthest ? { ...furthest, startedAt: beganAt } : null,
    thisDeviceId,
  )
}

/** Which places this device knows once it has shared `local`; `shared` is the one that it shared before. */
export function meetPlaces(
  local: SyncedPosition,
  shared: SyncedPosition | undefined,
  remotes: readonly SyncedPosition[],
  met: MetPlaces,
): MetPlaces {
  const reached = Math.max(local.progression, shared?.progression ?? 0)
  // The place of a later reading is still to be taken over
  const passed = remotes.filter(
    ({ progression, startedAt = 0 }) => progression <= reached && startedAt <= (local.startedAt ?? 0),
  )
  return { ...met, ...Object.fromEntries(passed.map(({ deviceId, timestamp }) => [deviceId, timestamp])) }
}

/**
 * When the reading began, as the other devices get it. It is later than every place that this device had met, since
 * their clocks may be ahead.
 */
export function beginningToShare(
  { startedAt = 0 }: SyncedPosition,
  shared: readonly SyncedPosition[],
  met: MetPlaces,
): number {
  const isNew = startedAt > Math.max(0, ...shared.map((place) => place.startedAt ?? 0))
  return isNew ? Math.max(startedAt, ...Object.values(met).map((at) => at + 1)) : startedAt
}

/** The place to share with other devices: neither that of a book that was only opened, nor a look at its first page. */
export function positionToShare(
  row: PlaceRow | undefined,
): Omit<SyncedPosition, 'deviceId' | 'deviceName'> | null {
  if (!row) return null
  const isLive = !isOnlyLook(row)
  const locator = isLive ? row.locator : row.settledLocator
  const timestamp = isLive ? row.timestamp : row.settledAt
  const progression = parseTotalProgression(locator)
  return locator && timestamp !== null && progression !== null
    ? {
        progression,
        locator: JSON.stringify(locator),
        timestamp,
        ...(row.startedAt && { startedAt: row.startedAt }),
        ...(row.heardPage && { heardPage: JSON.stringify(row.heardPage) }),
      }
    : null
}
