import { defaultPreferences, type GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import {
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
