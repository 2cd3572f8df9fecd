import { onAction } from '#app/store/listening.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import { hapticsReduced } from '#app/ui/controls/haptics.ts'

const { getGlobalPreferences, updateGlobalPreference } = preferenceEndpoints.endpoints

/** Sets the strength of haptics to the user's preference, now and after each change. */
export function followHaptics(): void {
  onAction(getGlobalPreferences.matchFulfilled, ({ payload }) => hapticsReduced.set(payload.haptics.reduced))
  onAction(updateGlobalPreference.matchPending, ({ meta }) => {
    const { name, value } = meta.arg.originalArgs
    if (name === 'haptics') hapticsReduced.set(value.reduced)
  })
}
