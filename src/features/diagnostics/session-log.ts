import { BETA_DIAGNOSTICS_ENABLED } from '#app/core/build-flags.ts'
import { getDeviceModel } from '#app/core/native/device-facts.ts'
import { flushLogFileSync, LOG_SIZE_BUDGET_BYTES } from '#app/core/logging/log-files.ts'
import { logger } from '#app/core/logging/logger.ts'
import { appState, onAppState } from '#app/platform/app-state.ts'
import { buildNumber, version } from '#app/platform/build-facts.ts'

const headerDelayMs = 2000

/** One line at the start of each run, so that a log can be read on its own. */
export function logSessionHeader(): void {
  setTimeout(() => {
    const parts = [
      `=== session start, ${version} (${buildNumber})`,
      getDeviceModel() ?? 'unknown device',
      `retention ${Math.round(LOG_SIZE_BUDGET_BYTES / (1 << 20))}MB`,
      `diagnostics ${BETA_DIAGNOSTICS_ENABLED ? 'full' : 'minimal'} ===`,
    ]
    logger.info(parts.join(' · '))
  }, headerDelayMs)
}

/** Notes when the app comes to the front and leaves it; a page out of sight may never write again. */
export function installLifecycleBreadcrumbs(): void {
  let last = appState()
  onAppState((state) => {
    if (state === 'inactive' || state === last) return
    last = state
    logger.info(`bc app:${state}`)
    if (state === 'background') flushLogFileSync()
  })
}
