import { isAnyOf } from '@reduxjs/toolkit'
import { LECTERN_CLOUD_ENABLED } from '#app/core/build-flags.ts'
import { whenSettled } from '#app/core/idle.ts'
import { logger } from '#app/core/logging/logger.ts'
import { findServer } from '#app/database/servers/servers.ts'
import { LECTERN_CLOUD_SERVER_UUID } from '#app/database/servers/sources.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { IS_ANDROID } from '#app/platform/system.ts'
import {
  appForegrounded,
  lecternCloudAuthFailed,
  lecternCloudSessionSaved,
  migrationsComplete,
} from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'

/** Returns whether the whole hosted service works here: staying signed in by itself, and deleting the account. */
export const osSupportsLecternCloud = (): boolean => !IS_ANDROID

const START_DELAY_MS = 1500
/** Timers stop while a device sleeps, so the time is checked at least this often. */
const LONGEST_TIMER_MS = 6 * 3_600_000
const AUTH_FAILURE_GAP_MS = 60_000

export function startLecternCloudListeners(): void {
  if (!LECTERN_CLOUD_ENABLED || !osSupportsLecternCloud()) return

  // Renews the token before it expires. Saving the new one starts the next wait
  onAction(isAnyOf(lecternCloudSessionSaved, migrationsComplete, appForegrounded), async (action, api) => {
    api.cancelActiveListeners()
    // A new token that is already due, because the device's clock is ahead, must not be renewed in a loop
    if (lecternCloudSessionSaved.match(action) && (action.payload.renewAt ?? 0) <= Date.now()) return
    if (migrationsComplete.match(action)) await api.delay(START_DELAY_MS)
    if (!(await findServer(LECTERN_CLOUD_SERVER_UUID))) return
    const { getBookhostRenewAt, getBookhostToken } = await import('./session-store.ts')
    let renewAt = await getBookhostRenewAt()
    while (renewAt !== null && renewAt > Date.now()) {
      await api.delay(Math.min(renewAt - Date.now(), LONGEST_TIMER_MS))
      renewAt = await getBookhostRenewAt()
    }
    if (renewAt === null || !(await getBookhostToken())) return
    await api.pause(whenSettled())
    await (await import('./connection.ts')).renewLecternCloud(api.dispatch).catch((error: unknown) => {
      logger.warn('Lectern Cloud early renewal failed', syncErrorMessage(error))
    })
  })

  onAction(lecternCloudAuthFailed, async (_action, api) => {
    api.unsubscribe()
    setTimeout(() => api.subscribe(), AUTH_FAILURE_GAP_MS)
    await whenSettled()
    try {
      await (await import('./connection.ts')).renewLecternCloud(api.dispatch)
      logger.info('Lectern Cloud session renewed')
    } catch (error) {
      logger.warn('Lectern Cloud session renewal failed', syncErrorMessage(error))
    }
  })
}
