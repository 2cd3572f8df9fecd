import { useNavigation, useRouter } from 'expo-router'
import { useEffect, useMemo } from 'react'
import { logger } from '#app/core/logging/logger.ts'
import { useCurrentTab } from '#app/ui/tabs/current-tab.tsx'
import { claimNavigation } from './navigation-guard.ts'
import { anchoredStackState, type NavigationState } from './tab-links.ts'

/** Opens pages inside the current tab. Paths are relative to the tab, such as "book/7" or "settings/downloads". */
export function useTabRouter() {
  const router = useRouter()
  const tab = useCurrentTab()
  return useMemo(
    () => ({
      router,
      tab,
      /** A second tap on the same thing opens nothing. */
      tabPush: (path: string): void => {
        const href = `/${tab}/${path}`
        if (claimNavigation(href)) router.push(href)
      },
      tabReplace: (path: string) => router.replace(`/${tab}/${path}` as never),
    }),
    [router, tab],
  )
}

/** Adds the tab's first screen below a page that a link opened directly, so that there is a way back. */
export function useAnchorUnderLonePage() {
  const navigation = useNavigation()
  useEffect(() => {
    const state = navigation.getState() as NavigationState | undefined
    const anchored = anchoredStackState(state)
    if (!anchored) return
    logger.warn("[nav] page was its stack's only screen; added the index", { route: state!.routes[0]!.name })
    navigation.dispatch({ type: 'RESET', payload: anchored })
  }, [navigation])
}
