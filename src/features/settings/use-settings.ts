import { useStore } from 'react-redux'
import { logger } from '#app/core/logging/logger.ts'
import { defaultPreferences, type GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { getHeldPreferences } from '#app/features/playback/selectors.ts'
import {
  type PreferenceChange,
  useGetGlobalPreferencesQuery,
  useUpdateGlobalPreferenceMutation,
} from '#app/store/preference-endpoints.ts'
import type { RootState } from '#app/store/types.ts'

/**
 * Returns the preferences for a settings page, or the defaults until they have loaded. `update` is visible at once and
 * is undone if it fails. After a dialog, change what `latest` returns: others may have arrived from another device.
 */
export function useSettings() {
  const store = useStore<RootState>()
  const { data, isLoading } = useGetGlobalPreferencesQuery()
  const [update] = useUpdateGlobalPreferenceMutation()
  const preferences: GlobalPreferences = data ?? defaultPreferences
  const latest = () => getHeldPreferences(store.getState()) ?? preferences
  return { preferences, latest, loaded: data !== undefined, isLoading, update }
}

/** Returns a function that stores a preference, and whether that last failed. `what` names it in the log. */
export function useStorePreference(what: string) {
  const [update, { isError }] = useUpdateGlobalPreferenceMutation()
  async function store(change: PreferenceChange) {
    const { error } = await update(change)
    if (error) logger.error(`Failed to persist ${what} preference`, error)
  }
  return [store, isError] as const
}
