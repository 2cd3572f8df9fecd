import { useEffect, useEffectEvent, useRef } from 'react'
import { isServerDown, type ServerStatus } from './health-rules.ts'

const FAST_INTERVAL_MS = 5000
const CHECKING_INTERVAL_MS = 12_000
const SLOW_INTERVAL_MS = 30_000
const DWELL_BEFORE_SLOW_MS = 300_000

function selectInterval({
  status,
  confirming,
  msSinceStateChange,
}: {
  status: ServerStatus
  confirming: boolean
  msSinceStateChange: number
}): number {
  if (confirming) return CHECKING_INTERVAL_MS
  return isServerDown(status) || msSinceStateChange >= DWELL_BEFORE_SLOW_MS
    ? SLOW_INTERVAL_MS
    : FAST_INTERVAL_MS
}

/** Varies the interval by up to a tenth, so that servers aren't all checked at the same time. */
const jitter = (intervalMs: number): number => Math.round(intervalMs * (0.9 + Math.random() * 0.2))

type PollEntry = { inFlight: boolean; lastStatus: ServerStatus | null; lastChangeAt: number }
type Polling = {
  serverUuids: readonly string[]
  statusByServer: ReadonlyMap<string, ServerStatus>
  enabled: boolean
  /** Rejections are ignored. */
  check: (serverUuid: string) => Promise<unknown>
}

/**
 * Checks each server at once, then at short intervals while its status changes, and at long ones while it is stable or
 * down.
 */
export function useServerHealthPolling({ serverUuids, statusByServer, enabled, check }: Polling): void {
  // Kept during a pause, so that a stable server continues at long intervals
  const entriesRef = useRef(new Map<string, PollEntry>())
  const statusOf = useEffectEvent((uuid: string) => statusByServer.get(uuid) ?? null)
  const runCheck = useEffectEvent((uuid: string) => check(uuid).catch(() => {}))
  const listKey = serverUuids.join(' ')

  useEffect(() => {
    const entries = entriesRef.current
    const uuids = listKey.split(' ').filter(Boolean)
    for (const uuid of entries.keys()) if (!uuids.includes(uuid)) entries.delete(uuid)
    if (!enabled) return undefined

    const timers = new Map<string, ReturnType<typeof setTimeout>>()
    let ended = false
    async function poll(uuid: string, entry: PollEntry): Promise<void> {
      if (!entry.inFlight) {
        entry.inFlight = true
        await runCheck(uuid)
        entry.inFlight = false
      }
      if (ended) return
      const lastStatus = statusOf(uuid)
      if (lastStatus !== entry.lastStatus) Object.assign(entry, { lastStatus, lastChangeAt: Date.now() })
      const interval = selectInterval({
        status: lastStatus ?? 'pending',
        confirming: lastStatus === 'pending',
        msSinceStateChange: Date.now() - entry.lastChangeAt,
      })
      timers.set(
        uuid,
        setTimeout(() => void poll(uuid, entry), jitter(interval)),
      )
    }

    for (const uuid of uuids) {
      const entry = entries.get(uuid) ?? {
        inFlight: false,
        lastStatus: statusOf(uuid),
        lastChangeAt: Date.now(),
      }
      entries.set(uuid, entry)
      void poll(uuid, entry)
    }
    return () => {
      ended = true
      for (const timer of timers.values()) clearTimeout(timer)
    }
  }, [enabled, listKey])
}
