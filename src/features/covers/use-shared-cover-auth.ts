import { memoize } from 'es-toolkit/function'
import { useEffect } from 'react'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { type CoverAuth, coverCredentialEndpoints } from './credentials.ts'

/** BookOrbit's access tokens expire within minutes. */
const BOOKORBIT_POLL_MS = 60_000

const subscriptions = new Map<string, { covers: number; query: { unsubscribe: () => void } }>()
const selectorOf = memoize((serverUuid: string) =>
  coverCredentialEndpoints.endpoints.getServerCoverAuth.select({ serverUuid }),
)

/**
 * Returns a server's cover credentials: undefined until they are read, null without a server. All covers of a server
 * share one subscription, because each new one dispatches an action, which every cell of a scrolling grid would
 * process.
 */
export function useSharedCoverAuth(
  serverUuid: string | null,
  provider: string | null | undefined,
): CoverAuth | null | undefined {
  const dispatch = useAppDispatch()
  const pollingInterval = provider === 'bookorbit_manual' ? BOOKORBIT_POLL_MS : 0
  useEffect(() => {
    if (!serverUuid) return undefined
    const subscribe = () =>
      dispatch(
        coverCredentialEndpoints.endpoints.getServerCoverAuth.initiate(
          { serverUuid },
          { subscriptionOptions: { pollingInterval, skipPollingIfUnfocused: true } },
        ),
      )
    const shared = subscriptions.get(serverUuid) ?? { covers: 0, query: subscribe() }
    subscriptions.set(serverUuid, shared)
    shared.covers++
    return () => {
      if (--shared.covers > 0) return
      subscriptions.delete(serverUuid)
      shared.query.unsubscribe()
    }
  }, [dispatch, serverUuid, pollingInterval])
  return useAppSelector((state) => (serverUuid ? selectorOf(serverUuid)(state).data : null))
}
