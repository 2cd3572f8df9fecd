import { useMemo } from 'react'
import { useLabsExperiment } from '#app/store/labs.ts'

/** Returns the keys of the shelves whose experiment is switched off. */
export function useUnavailableShelves(): string[] {
  const series = useLabsExperiment('showStoryLectern')
  const patreon = useLabsExperiment('showPatreon')
  const royalRoad = useLabsExperiment('showRoyalRoad')
  return useMemo(
    () => [series ? [] : 'your-series', patreon || royalRoad ? [] : 'serials'].flat(),
    [series, patreon, royalRoad],
  )
}
