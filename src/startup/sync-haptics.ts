import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import { startAppListening } from '#app/store/listening.ts'
import { hapticsReduced } from '#app/ui/haptics.ts'

const { getGlobalPreferences, updateGlobalPreference } = preferenceEndpoints.endpoints

/** Taps are as gentle as the reader's preference says, from now on and at each change of it. */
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
