import { useFocusEffect, useSegments } from 'expo-router'
import { useCallback, useLayoutEffect } from 'react'
import { navArrived, navReady, navRouteKey } from './nav-timing.ts'

/** For the root layout: reports every change of route. */
export function useNavArrivalTiming(): void {
  const route = navRouteKey(useSegments())
  // A layout effect, so that the arrival precedes the "ready" of a screen whose data was there already
  useLayoutEffect(() => navArrived(route), [route])
}

/** For a screen that loads data: reports when it has it. Asking for the route would draw covered screens again. */
export const useNavReadyTiming = (ready: boolean): void =>
  useFocusEffect(
    useCallback(() => {
      if (ready) navReady()
    }, [ready]),
  )
