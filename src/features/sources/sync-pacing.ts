import { hasPassed } from '#app/lib/time/has-passed.ts'
const LAUNCH_GAP_MS = 15 * 60_000
const REFRESH_GAP_MS = 2 * 60_000

/**
 * Returns the reason to skip a requested sync, or null when it is due. `succeededAt` counts only this run's syncs, and
 * `hasFailed` tells whether a later one failed.
 */
export function syncSkipReason(
  { serverUuid, reason }: { serverUuid?: string; reason?: string },
  {
    lastSyncedAt,
    succeededAt = 0,
    hasFailed = false,
    now,
  }: { lastSyncedAt: number | null; succeededAt?: number; hasFailed?: boolean; now: number },
): string | null {
  if (reason === 'launch' && !hasPassed(LAUNCH_GAP_MS, lastSyncedAt, now))
    return ' at launch: synced <15 min ago'
  return !serverUuid && !hasFailed && !hasPassed(REFRESH_GAP_MS, succeededAt, now)
    ? ': synced <120s ago'
    : null
}
