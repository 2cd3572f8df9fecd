import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import { canSyncNow } from '#app/core/network-policy.ts'
import { defaultPreferences } from '#app/core/preferences/default-preferences.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { claimAutoSync, scheduleAutoSync } from './auto-sync.ts'
import { useListServersQuery } from './server-endpoints.ts'
import { listsBooksOnRefresh, refreshAllSources, refreshSourcesOfBooks } from './sync-dispatch.ts'

type Refresh = { refetch: () => Promise<void>; isLoading: boolean }

/** Runs a refresh if the network settings allow it, and tells whether one is running. */
function useRefreshRunner() {
  const { network } = useGetGlobalPreferencesQuery(undefined, {
    selectFromResult: ({ data }) => ({ network: (data ?? defaultPreferences).network }),
  })
  const [running, setRunning] = useState(0)
  const run = useCallback(
    async (refresh: () => Promise<void>, { byUser }: { byUser: boolean }) => {
      const { allowed, reason = 'Sync is currently blocked.' } = canSyncNow(network)
      if (!allowed) {
        if (byUser) void showAlert('Sync paused', reason)
        return
      }
      setRunning((count) => count + 1)
      await refresh().finally(() => setRunning((count) => count - 1))
    },
    [network],
  )
  return { run, network, isRunning: running > 0 }
}

/**
 * Returns pull to refresh for screens of the whole library. Also syncs once when mounted, unless that was done
 * recently.
 */
export function useListAllServerBooks(): Refresh {
  const dispatch = useAppDispatch()
  const { data: servers } = useListServersQuery()
  const { run, network, isRunning } = useRefreshRunner()
  const isListing = useAppSelector(({ library }) =>
    (servers ?? []).some(
      (server) => library.serversSyncing.includes(server.uuid) && listsBooksOnRefresh(server),
    ),
  )
  const refresh = useCallback(
    async (byUser: boolean) => {
      if (servers) await run(() => refreshAllSources(dispatch, servers, { byUser }), { byUser })
    },
    [dispatch, run, servers],
  )

  const autoSync = useEffectEvent(() => {
    if (servers && claimAutoSync(servers)) void refresh(false)
  })
  const wantsAutoSync = network.autoSyncOnHomeOpen && Boolean(servers?.length)
  useEffect(() => (wantsAutoSync ? scheduleAutoSync(() => autoSync()) : undefined), [wantsAutoSync])

  return { refetch: useCallback(() => refresh(true), [refresh]), isLoading: isRunning || isListing }
}

type BookUuids = readonly string[]
/**
 * Returns pull to refresh for screens of some books, which syncs only their servers. A function is called when the
 * refresh starts.
 */
export function useScopedRefresh(books: BookUuids | (() => BookUuids)): Refresh {
  const dispatch = useAppDispatch()
  const { run, isRunning } = useRefreshRunner()
  const refetch = useCallback(
    () =>
      run(() => refreshSourcesOfBooks(dispatch, typeof books === 'function' ? books() : books), {
        byUser: true,
      }),
    [books, dispatch, run],
  )
  return { refetch, isLoading: isRunning }
}
