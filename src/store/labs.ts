import { LECTERN_LABS_ENABLED } from '#app/core/build-flags.ts'
import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { useGetGlobalPreferencesQuery } from './preference-endpoints.ts'

/** An experiment runs only in builds with labs, whatever its stored switch says. */
export const useLabsExperiment = (name: keyof GlobalPreferences): boolean =>
  useGetGlobalPreferencesQuery(undefined, {
    selectFromResult: ({ data }) => ({ on: LECTERN_LABS_ENABLED && data?.[name] === true }),
  }).on
