import { logger } from '#app/core/logging/logger.ts'
import { fetchFailureKind, isReportableFetchFailure } from '#app/core/reporting/noise.ts'
import { firstThisLaunch } from '#app/core/reporting/report-helpers.ts'
import { reportableError } from '#app/core/reporting/reportable-error.ts'
import type { ServerProvider } from '#app/database/schema.ts'
import { PROVIDER_FACTS } from '#app/database/servers/provider-facts.ts'
import { findServer } from '#app/database/servers/servers.ts'
import { markServerNeedsReauth, markServerSyncError } from '#app/features/library/slice.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { failureCodeOf, httpStatusOf } from '#app/lib/errors/failure-code.ts'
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

/** Tells the user why a sync failed. */
export function syncFailureText(error: unknown): string {
  const message = syncErrorMessage(error)
  return httpStatusOf(error) === 403 ? `Your account can't open this library. (${message})` : message
}

/** Tells the user why a request to a source failed. */
export const sourceFailureText = (provider: ServerProvider, error: unknown): string =>
  failureCodeOf(error) === 'signInNeeded'
    ? `Sign in to ${PROVIDER_FACTS[provider].name} again.`
    : syncFailureText(error)

/**
 * Lets the server's page say why a sync failed, asks for a new sign-in if that would help, and checks whether the server
 * can still be reached.
 */
export async function showSyncFailure(
  serverUuid: string,
  error: unknown,
  dispatch: AppDispatch,
): Promise<void> {
  const { checkServerConnectionsHealth } = connectionEndpoints.endpoints
  const provider = (await findServer(serverUuid))?.provider
  // It was removed during the sync
  if (!provider) return
  if (failureCodeOf(error) === 'signInNeeded') dispatch(markServerNeedsReauth(serverUuid))
  dispatch(markServerSyncError({ serverUuid, message: sourceFailureText(provider, error) }))
  void dispatch(checkServerConnectionsHealth.initiate({ serverUuid }, { track: false }))
}
