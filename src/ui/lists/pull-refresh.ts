import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'

/** Shows the spinner until both the refresh and the work that it started are done. */
export function usePullRefresh(refresh: () => Promise<unknown>, busy = false) {
  const [refreshing, setRefreshing] = useState(false)
  const finished = useRef(false)
  const latest = useRef({ refresh, busy })
  useLayoutEffect(() => {
    latest.current = { refresh, busy }
  })
  const onRefresh = useCallback(async () => {
    finished.current = false
    setRefreshing(true)
    try {
      await latest.current.refresh()
    } finally {
      finished.current = true
      if (!latest.current.busy) setRefreshing(false)
    }
  }, [])
  useEffect(() => {
    if (refreshing && finished.current && !busy) setRefreshing(false)
  }, [refreshing, busy])
  return { refreshing, onRefresh }
}
