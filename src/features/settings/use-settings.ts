import { logger } from '#app/core/logging/logger.ts'
import { defaultPreferences, type GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import {
  type PreferenceChange,
  useGetGlobalPreferencesQuery,
  useUpdateGlobalPreferenceMutation,
} from '#app/store/preference-endpoints.ts'

/**
 * Returns the preferences for a settings page, or the defaults until they have loaded. `update` is visible at once and
 * is undone if it fails.
 */
export function useSettings() {
  const { data, isLoading } = useGetGlobalPreferencesQuery()
  const [update] = useUpdateGlobalPreferenceMutation()
  const preferences: GlobalPreferences = data ?? defaultPreferences
  return { preferences, loaded: data !== undefined, isLoading, update }
}

export const useShowAdvancedSettings = () =>
  useGetGlobalPreferencesQuery().data?.showAdvancedSettings === true

/** Returns a function that stores a preference, and whether that last failed. `what` names it in the log. */
export function useStorePreference(what: string) {
  const [update, { isError }] = useUpdateGlobalPreferenceMutation()
  async function store(change: PreferenceChange) {
    const { error } = await update(change)
    if (error) logger.error(`Failed to persist ${what} preference`, error)
  }
  return [store, isError] as const
}
