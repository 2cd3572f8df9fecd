import { useSegments } from 'expo-router'
import { useEffect, useLayoutEffect } from 'react'
import { navArrived, navReady, navRouteKey } from './nav-timing.ts'

/** For the root layout: reports every change of route. */
export function useNavArrivalTiming(): void {
  const route = navRouteKey(useSegments())
  // A layout effect, so that the arrival precedes the "ready" of a screen whose data was there already
  useLayoutEffect(() => navArrived(route), [route])
}

/** For a screen that loads data: reports when it has it. */
export function useNavReadyTiming(ready: boolean): void {
  const route = navRouteKey(useSegments())
  useEffect(() => {
    if (ready) navReady(route)
  }, [ready, route])
}
