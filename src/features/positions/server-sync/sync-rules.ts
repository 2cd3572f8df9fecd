import type { PositionRow } from '#app/database/positions/positions.ts'
import { parseTotalProgression } from '#app/database/shelves/completion.ts'
import { type Locator, parseLocator } from '#app/lib/publication/locator.ts'

/* The newest save wins, and neither side is ever moved back: a server that is newer but behind is left alone. */

const START_FRACTION = 0.005
const SAME_SPOT = 0.002
const MIN_LEAD_MS = 60_000
export const MAX_FUTURE_SKEW_MS = 300_000
const NEWER_BUT_BEHIND = 'server is newer but behind; never move back silently'
const NEVER_BACK = 'never move a server back on its own'

export type SyncPlace = {
  fraction: number
  /** When it was saved, in milliseconds. */
  at: number
  finished?: boolean
  /** Only from a side that knows the exact place in this copy. */
  locator?: Locator
}
export type SyncDecision = { action: 'pull' | 'push' | 'none'; reason: string }
/** The last place that this device sent to a server in this run. */
export type LastPushed = Pick<SyncPlace, 'fraction' | 'at'>
type Options = { lastPushed?: LastPushed | null; minLeadMs?: number; now?: number }

export const isSameSpot = (a: number, b: number): boolean => Math.abs(a - b) < SAME_SPOT
export const targetFractionOf = (place: SyncPlace): number => (place.finished ? 1 : place.fraction)
const hasSaveTime = ({ at }: SyncPlace) => Number.isFinite(at) && at > 0

const none = (reason: string): SyncDecision => ({ action: 'none', reason })
const push = (reason: string): SyncDecision => ({ action: 'push', reason })
const pull = (reason: string): SyncDecision => ({ action: 'pull', reason })

export function decideServerSync(
  devicePlace: SyncPlace | null,
  serverPlace: SyncPlace | null,
  { lastPushed, minLeadMs = MIN_LEAD_MS, now = Date.now() }: Options = {},
): SyncDecision {
  const device = devicePlace && Number.isFinite(devicePlace.fraction) ? devicePlace : null
  const server =
    serverPlace && Number.isFinite(serverPlace.fraction) && targetFractionOf(serverPlace) > START_FRACTION
      ? serverPlace
      : null
  if (server && !hasSaveTime(server)) return none('server place has no save time')
  if (device && !hasSaveTime(device)) return none('device place has no save time')
  if (server && server.at > now + MAX_FUTURE_SKEW_MS) return none('server time is in the future')
  if (!device) return server ? pull('device has no place') : none('no place')
  if (!server) {
    if (device.fraction <= START_FRACTION) return none('nothing to send')
    const sent = lastPushed && lastPushed.at >= device.at && isSameSpot(lastPushed.fraction, device.fraction)
    return sent ? none('already sent') : push('server has no place')
  }
  const serverFraction = targetFractionOf(server)
  if (isSameSpot(serverFraction, device.fraction)) return none('same spot')
  const serverIsAhead = serverFraction > device.fraction
  if (lastPushed && isSameSpot(lastPushed.fraction, serverFraction)) {
    if (device.at <= lastPushed.at) return none('server holds our last send')
    return serverIsAhead ? none(NEVER_BACK) : push('moved since the last send')
  }
  if (server.at - device.at >= minLeadMs)
    return serverIsAhead ? pull('server is newer and ahead') : none(NEWER_BUT_BEHIND)
  if (device.at > server.at) return serverIsAhead ? none(NEVER_BACK) : push('device is newer')
  return none('too close to call')
}

type Remote = { remote: SyncPlace | null }
type PickOptions<Candidate> = Omit<Options, 'lastPushed'> & {
  lastPushedFor?: (candidate: Candidate) => LastPushed | null
}

function withDecision<Candidate extends Remote>(
  candidates: readonly Candidate[],
  device: SyncPlace | null,
  { lastPushedFor, ...options }: PickOptions<Candidate>,
  fits: (decision: SyncDecision) => boolean,
) {
  return candidates.filter(
    (candidate): candidate is Candidate & { remote: SyncPlace } =>
      candidate.remote !== null &&
      fits(
        decideServerSync(device, candidate.remote, { ...options, lastPushed: lastPushedFor?.(candidate) }),
      ),
  )
}

/** Of the servers that qualify: the newest, then the furthest. */
export const pickPull = <Candidate extends Remote>(
  candidates: readonly Candidate[],
  device: SyncPlace | null,
  options: PickOptions<Candidate> = {},
) =>
  withDecision(candidates, device, options, ({ action }) => action === 'pull').toSorted(
    (a, b) => b.remote.at - a.remote.at || b.remote.fraction - a.remote.fraction,
  )[0] ?? null

export const pickHeldBack = <Candidate extends Remote>(
  candidates: readonly Candidate[],
  device: SyncPlace | null,
  options: PickOptions<Candidate> = {},
) =>
  withDecision(candidates, device, options, ({ reason }) => reason === NEWER_BUT_BEHIND).toSorted(
    (a, b) => b.remote.at - a.remote.at,
  )[0] ?? null

type Row = Pick<PositionRow, 'locator' | 'timestamp' | 'settledLocator' | 'settledAt'>

/** The newest live or settled place among the copies. A live place at the very start is none. */
export function entryPlaceFromRows(rows: readonly Row[]): SyncPlace | null {
  let best: SyncPlace | null = null
  for (const row of rows)
    for (const [stored, at, floor] of [
      [row.locator, row.timestamp, START_FRACTION],
      [row.settledLocator, row.settledAt ?? 0, -Infinity],
    ] as const) {
      const locator = parseLocator(stored)
      const fraction = parseTotalProgression(locator)
      if (locator && fraction !== null && fraction > floor && at > 0 && (!best || at > best.at))
        best = { fraction, at, locator }
    }
  return best
}

export const pullStillHolds = (rows: readonly Row[], server: SyncPlace, options?: Options): boolean =>
  decideServerSync(entryPlaceFromRows(rows), server, options).action === 'pull'

/** Whether the href means the same on another device: a path inside the book, not an address. */
export const isPortableLocator = (locator: Locator | null | undefined): locator is Locator =>
  !!locator?.href && !/^(?:[a-z][a-z\d+.-]*:|\/)/i.test(locator.href)

export const entryKey = (bookUuids: readonly string[]): string => bookUuids.toSorted()[0] ?? ''
