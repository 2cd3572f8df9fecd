import { flushLogFileSync, LOG_SIZE_BUDGET_BYTES } from '#app/core/logging/log-files.ts'
import { logger } from '#app/core/logging/logger.ts'
import { getDeviceModel } from '#app/core/native/device-facts.ts'
import { breadcrumbAppState } from '#app/core/reporting/breadcrumbs.ts'
import { describeDiagnosticsPolicy } from '#app/core/reporting/policy.ts'
import { appState, onAppState } from '#app/platform/app-state.ts'
import { buildNumber, version } from '#app/platform/build-facts.ts'
import { PLATFORM } from '#app/platform/system.ts'

const HEADER_DELAY_MS = 2000

/** A browser doesn't reveal the version of the operating system. */
const getSessionSummary = (): string =>
  `v${version} (${buildNumber}) · ${getDeviceModel() || 'unknown model'} · ${PLATFORM} unknown`

/** One line at the start of each run, so that a log can be read on its own. */
export function logSessionHeader(): void {
  setTimeout(() => {
    const retention = `retention ${Math.round(LOG_SIZE_BUDGET_BYTES / 2 ** 20)}MB`
    logger.info(
      `=== session start, ${getSessionSummary()} · ${retention} · ${describeDiagnosticsPolicy()} ===`,
    )
  }, HEADER_DELAY_MS)
}

/** Adds a breadcrumb when the app comes to the front or leaves it. A hidden page may never get to write again. */
export function installLifecycleBreadcrumbs(): void {
  let last = appState()
  onAppState((state) => {
    if (state === 'inactive' || state === last) return
    last = state
    breadcrumbAppState(state)
    if (state === 'background') flushLogFileSync()
  })
}
