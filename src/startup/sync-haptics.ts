import { startAppListening } from '#app/store/listening.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import { hapticsReduced } from '#app/ui/haptics.ts'

const { getGlobalPreferences, updateGlobalPreference } = preferenceEndpoints.endpoints

/** Sets the strength of haptics to the user's preference, now and after each change. */
export function followHaptics(): void {
  startAppListening({
    matcher: getGlobalPreferences.matchFulfilled,
    effect: ({ payload }) => hapticsReduced.set(payload.haptics.reduced),
  })
  startAppListening({
    matcher: updateGlobalPreference.matchPending,
    effect({ meta }) {
      const { name, value } = meta.arg.originalArgs
      if (name === 'haptics') hapticsReduced.set(value.reduced)
    },
  })
}
