import { LocalRouteParamsContext } from 'expo-router/build/Route'
import { use } from 'react'

/**
 * Stands in for the router's own hook (see metro.config.cjs), which decodes once more what was decoded when the address
 * was read: a search for "50%25" would become one for "50%", and a book whose id holds "%20" would not be found.
 */
export const useLocalSearchParams = (): Record<string, string | string[]> =>
  Object.fromEntries(
    Object.entries(use(LocalRouteParamsContext) ?? {}).filter(([, value]) => value !== undefined),
  ) as Record<string, string | string[]>
