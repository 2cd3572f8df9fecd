import { logger } from '#app/core/logging/logger.ts'
import { setReportUser } from '#app/core/reporting/crash-reports.ts'
import { diagnostics } from '#app/core/reporting/policy.ts'
import { reportableError } from '#app/core/reporting/reportable-error.ts'
import { serversEndpoints } from '#app/features/sources/server-endpoints.ts'
import { redactErrorText } from '#app/lib/errors/redaction.ts'
import { sourceSynced } from '#app/store/actions.ts'
import { onAction, startAppListening } from '#app/store/listening.ts'
import { actionFailure } from './action-failures.ts'
import { noteServerProviders, refreshLibraryContext } from './library-context.ts'
import { startQueryCensus } from './query-census.ts'

/** Collects information for reports from the store, so that screens needn't do it. */
export function startReportListeners(): void {
  startAppListening({
    type: 'localApi/executeMutation/rejected',
    effect(action) {
      const failure = actionFailure(action)
      if (!failure) return
      const { endpoint, message, status } = failure
      logger.error(
        `[action] ${endpoint} failed`,
        reportableError('ActionFailed', message, {
          tags: { 'action.endpoint': endpoint },
          extra: { error: redactErrorText(message).slice(0, 300), status },
          fingerprint: ['ActionFailed', endpoint],
        }),
      )
    },
  })
  onAction(serversEndpoints.endpoints.listServers.matchFulfilled, ({ payload: servers }, api) => {
    noteServerProviders(servers.map(({ provider }) => provider))
    const username = diagnostics.identifyUser && servers.find((server) => server.username)?.username
    if (username && !api.getState().plexAuth.user) setReportUser({ username })
  })
  startAppListening({
    predicate: (_action, now, before) => now.plexAuth.user !== before.plexAuth.user,
    effect(_action, api) {
      const { user } = api.getState().plexAuth
      if (diagnostics.identifyUser)
        setReportUser(
          user && { id: user.id, email: user.email || undefined, username: user.username || undefined },
        )
    },
  })
  onAction(sourceSynced, () => refreshLibraryContext())
  startQueryCensus()
}
