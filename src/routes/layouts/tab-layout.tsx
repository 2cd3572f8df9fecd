import { useEffect } from 'react'
import { navTapped } from '#app/core/performance/nav-timing.ts'
import { perfSince } from '#app/core/performance/marks.ts'
import { resolveVisibleTabs, type TabFeatures } from '#app/core/preferences/tab-model.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { AppTabs } from '#app/ui/tabs/app-tabs.tsx'

/** The opt-in tabs whose feature is on. */
export function useTabFeatures(): TabFeatures {
  const { data } = useGetGlobalPreferencesQuery()
  return {
    serials: Boolean(data && (data.showPatreon || data.showRoyalRoad)),
    podcasts: data?.podcasts.enabled ?? false,
  }
}

/** The tabs of the reader's choice. */
export function TabLayout() {
  const { data: preferences } = useGetGlobalPreferencesQuery()
  const visible = resolveVisibleTabs(preferences?.tabs, useTabFeatures())
  const names = visible.join()
  const hasPreferences = preferences !== undefined
  useEffect(
    () => perfSince('boot', `boot: tabs layout renders [${names}]`, { hasPreferences }),
    [names, hasPreferences],
  )
  // never a bar that changes a moment later
  return preferences ? <AppTabs onTabPress={() => navTapped()} visible={visible} /> : null
}
