import { getPreferences } from '#app/database/preferences.ts'
import { applyCoverCacheLimit } from '#app/database/storage/cover-cache.ts'
import { migrationsComplete, sourceSynced } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'

const { getGlobalPreferences, updateGlobalPreference } = preferenceEndpoints.endpoints

export function startCoverListeners(): void {
  onAction(migrationsComplete, async () => {
    applyCoverCacheLimit((await getPreferences()).coverCacheLimitMb)
  })
  onAction(sourceSynced, async ({ payload }) =>
    (await import('./renew-covers.ts')).renewCovers(payload.serverUuid),
  )
  onAction(getGlobalPreferences.matchFulfilled, ({ payload }) =>
    applyCoverCacheLimit(payload.coverCacheLimitMb),
  )
  onAction(updateGlobalPreference.matchFulfilled, ({ meta }) => {
    const { name, value } = meta.arg.originalArgs
    // A smaller limit frees the space at once
    if (name === 'coverCacheLimitMb') applyCoverCacheLimit(value, { trim: true })
  })
}
