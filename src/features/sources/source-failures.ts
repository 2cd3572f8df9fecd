import { logger } from '#app/core/logging/logger.ts'
import { fetchFailureKind, httpStatusOf, isReportableFetchFailure } from '#app/core/reporting/noise.ts'
import { firstThisLaunch } from '#app/core/reporting/report-helpers.ts'
import { reportableError } from '#app/core/reporting/reportable-error.ts'
import { markServerSyncError } from '#app/features/library/slice.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { connectionEndpoints } from './health/connection-endpoints.ts'

/**
 * Reports a failure that may be a fault of the app, once per run and `key`. Outages and expired sign-ins aren't
 * reported.
 */
export function reportSourceFailure(
  source: 'opds' | 'abs' | 'plex',
  op: string,
  key: string,
  error: unknown,
): void {
  const kind = fetchFailureKind(error)
  if (!isReportableFetchFailure(kind) || !firstThisLaunch(`source:${source}:${op}:${key}`)) return
  const tags = { 'sync.source': source, 'sync.op': op, 'sync.failure': kind }
  logger.error(
    `[${source}] ${op} failed`,
    reportableError('SourceSyncFailed', error, { tags, extra: { status: httpStatusOf(error) } }),
  )
}

/** Lets the server's page say why the sync failed, and checks whether the server can still be reached. */
export function showSyncFailure(serverUuid: string, message: string, dispatch: AppDispatch): void {
  const { checkServerConnectionsHealth } = connectionEndpoints.endpoints
  dispatch(markServerSyncError({ serverUuid, message }))
  void dispatch(checkServerConnectionsHealth.initiate({ serverUuid }, { track: false }))
}
