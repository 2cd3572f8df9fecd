import { applyCoverCacheLimit } from '#app/database/library/cover-cache.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { migrationsComplete } from '../actions.ts'
import { preferenceEndpoints } from '../api/preferences.ts'
import { startAppListening } from '../listening.ts'

const { getGlobalPreferences, updateGlobalPreference } = preferenceEndpoints.endpoints

startAppListening({
  actionCreator: migrationsComplete,
  async effect() {
    applyCoverCacheLimit((await getPreferences()).coverCacheLimitMb)
  },
})
startAppListening({
  matcher: getGlobalPreferences.matchFulfilled,
  effect: ({ payload }) => applyCoverCacheLimit(payload.coverCacheLimitMb),
})
startAppListening({
  matcher: updateGlobalPreference.matchFulfilled,
  effect({ meta }) {
    const { name, value } = meta.arg.originalArgs
    // a smaller cache frees its room at once
    if (name === 'coverCacheLimitMb') applyCoverCacheLimit(value, { trim: true })
  },
})
