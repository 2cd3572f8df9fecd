import { deferUntilSettled } from '#app/core/idle.ts'
import { diagnosticLogging, logger } from '#app/core/logging/logger.ts'
import { speaksStoryteller } from '#app/database/servers/provider-facts.ts'
import type { Server } from '#app/database/servers/servers.ts'
import { hasPassed } from '#app/lib/has-passed.ts'
import { appState, onAppState } from '#app/platform/app-state.ts'

const AUTO_SYNC_DELAY_MS = 3000
const AUTO_SYNC_GAP_MS = 5 * 60_000
/** At launch, servers that were synced less than this long ago count as fresh. */
const LAUNCH_SYNC_GAP_MS = 15 * 60_000

type SyncedServer = Pick<Server, 'provider' | 'lastSyncedAt'>

/**
 * Decides whether to sync automatically. `claimedAt` is the time of this run's last automatic sync. Returns its new
 * value and, if there is one, the reason not to sync.
 */
function decideAutoSync(
  now: number,
  claimedAt: number | null,
  servers: readonly SyncedServer[],
): { claimedAt: number; skipped?: string } {
  const syncTimes = servers
    .filter(({ provider }) => speaksStoryteller(provider))
    .map(({ lastSyncedAt }) => lastSyncedAt ?? 0)
  const oldestSync = syncTimes.length ? Math.min(...syncTimes) : 0
  if (claimedAt === null && !hasPassed(LAUNCH_SYNC_GAP_MS, oldestSync, now))
    return { claimedAt: oldestSync, skipped: 'skipped at launch: synced recently' }
  if (claimedAt !== null && !hasPassed(AUTO_SYNC_GAP_MS, claimedAt, now))
    return { claimedAt, skipped: 'skipped: another screen synced recently' }
  return { claimedAt: now }
}

let autoSyncClaimedAt: number | null = null

/** Returns whether the calling screen should sync now. */
export function claimAutoSync(servers: readonly SyncedServer[]): boolean {
  const { claimedAt, skipped } = decideAutoSync(Date.now(), autoSyncClaimedAt, servers)
  autoSyncClaimedAt = claimedAt
  logger.info(`[autoSync] ${skipped ?? 'syncing all servers'}`)
  return !skipped
}

const trace = (text: string) => diagnosticLogging() && logger.info(`[autoSync] ${text}`)

/** Runs `sync` once the screen has settled and the app is in front. Returns the function that cancels it. */
export function scheduleAutoSync(sync: () => void): () => void {
  trace('scheduled')
  let cancel = deferUntilSettled(
    () => {
      trace(`due (app ${appState()})`)
      if (appState() === 'active') return sync()
      cancel = onAppState((state) => {
        if (state !== 'active') return
        cancel()
        sync()
      })
    },
    { minDelayMs: AUTO_SYNC_DELAY_MS },
  )
  return () => {
    trace('cancelled: unmounted')
    cancel()
  }
}
