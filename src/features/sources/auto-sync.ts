import { deferUntilSettled } from '#app/core/idle.ts'
import { diagnosticLogging, logger } from '#app/core/logging/logger.ts'
import { speaksStoryteller } from '#app/database/servers/provider-facts.ts'
import type { Server } from '#app/database/servers/servers.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'
import { appState, onAppState } from '#app/platform/app-state.ts'

const AUTO_SYNC_DELAY_MS = 3000
const AUTO_SYNC_GAP_MS = 5 * 60_000
/** At launch, servers that were synced less than this long ago count as fresh. */
const LAUNCH_SYNC_GAP_MS = 15 * 60_000

type SyncedServer = Pick<Server, 'provider' | 'lastSyncedAt'>

/** When this run last synced automatically. Before its first sync, the oldest time at which a server was last synced. */
let autoSyncClaimedAt: number | null = null

/** Returns whether the calling screen should sync now. */
export function claimAutoSync(servers: readonly SyncedServer[]): boolean {
  const [gapMs, skipped] =
    autoSyncClaimedAt === null
      ? [LAUNCH_SYNC_GAP_MS, 'skipped at launch: synced recently']
      : [AUTO_SYNC_GAP_MS, 'skipped: another screen synced recently']
  const synced = servers.filter(({ provider }) => speaksStoryteller(provider))
  autoSyncClaimedAt ??= Math.min(...synced.map(({ lastSyncedAt }) => lastSyncedAt ?? 0))
  const isDue = hasPassed(gapMs, autoSyncClaimedAt)
  if (isDue) autoSyncClaimedAt = Date.now()
  logger.info(`[autoSync] ${isDue ? 'syncing all servers' : skipped}`)
  return isDue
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
