import { useEffect } from 'react'
import { perfSince } from '#app/core/performance/marks.ts'
import { navTapped } from '#app/core/performance/nav-timing.ts'
import { resolveVisibleTabs, type TabFeatures } from '#app/core/preferences/tab-model.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { AppTabs } from '#app/ui/tabs/app-tabs.tsx'

/** Returns the optional tabs whose feature is switched on. */
export function useTabFeatures(): TabFeatures {
  const { data } = useGetGlobalPreferencesQuery()
  return {
    serials: Boolean(data && (data.showPatreon || data.showRoyalRoad)),
    podcasts: data?.podcasts.enabled ?? false,
  }
}

/** Shows the tabs that the user has chosen. */
export function TabLayout() {
  const { data: preferences } = useGetGlobalPreferencesQuery()
  const visible = resolveVisibleTabs(preferences?.tabs, useTabFeatures())
  const names = visible.join()
  const hasPreferences = preferences !== undefined
  useEffect(
    () => perfSince('boot', `boot: tabs layout renders [${names}]`, { hasPreferences }),
    [names, hasPreferences],
  )
  // Nothing until then, so that the bar doesn't change a moment later
  return preferences ? <AppTabs onTabPress={() => navTapped()} visible={visible} /> : null
}
