import { LocalRouteParamsContext } from 'expo-router/build/Route'
import { use } from 'react'

/**
 * Replaces the router's own hook (see metro.config.cjs), which decodes values a second time: a search for "50%25" would
 * become one for "50%", and a book whose id contains "%20" wouldn't be found.
 */
export const useLocalSearchParams = (): Record<string, string | string[]> =>
  Object.fromEntries(
    Object.entries(use(LocalRouteParamsContext) ?? {}).filter(([, value]) => value !== undefined),
  ) as Record<string, string | string[]>
