import { getPreferences } from '#app/database/preferences.ts'
import { applyCoverCacheLimit } from '#app/database/storage/cover-cache.ts'
import { migrationsComplete, sourceSynced } from '#app/store/actions.ts'
import { startAppListening } from '#app/store/listening.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'

const { getGlobalPreferences, updateGlobalPreference } = preferenceEndpoints.endpoints

export function startCoverListeners(): void {
  startAppListening({
    actionCreator: migrationsComplete,
    async effect() {
      applyCoverCacheLimit((await getPreferences()).coverCacheLimitMb)
    },
  })
  startAppListening({
    actionCreator: sourceSynced,
    effect: async ({ payload }) => (await import('./renew-covers.ts')).renewCovers(payload.serverUuid),
  })
  startAppListening({
    matcher: getGlobalPreferences.matchFulfilled,
    effect: ({ payload }) => applyCoverCacheLimit(payload.coverCacheLimitMb),
  })
  startAppListening({
    matcher: updateGlobalPreference.matchFulfilled,
    effect({ meta }) {
      const { name, value } = meta.arg.originalArgs
      // A smaller limit frees the space at once
      if (name === 'coverCacheLimitMb') applyCoverCacheLimit(value, { trim: true })
    },
  })
}
