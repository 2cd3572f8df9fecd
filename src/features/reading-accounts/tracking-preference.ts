import { getBookPreferences } from '#app/database/book-preferences.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import type { AppDispatch } from '#app/store/types.ts'

/** A book's own settings for the reading account. */
type TrackingPreference = {
  rating: number | null
  dontTrack: boolean
  /** Null means that the account's setting applies. */
  sendProgress: boolean | null
  /** True after the automatic match on opening has run. */
  matchAsked: boolean
}

const storedTracking = (preferences: Record<string, unknown> | undefined) => {
  const stored = preferences?.['tracking']
  return isRecord(stored) ? stored : {}
}

export function trackingOf(preferences: Record<string, unknown> | undefined): TrackingPreference {
  const { rating, dontTrack, sendProgress, matchAsked } = storedTracking(preferences)
  return {
    rating: typeof rating === 'number' ? rating : null,
    dontTrack: dontTrack === true,
    sendProgress: typeof sendProgress === 'boolean' ? sendProgress : null,
    matchAsked: matchAsked === true,
  }
}

export const getTracking = async (bookUuid: string): Promise<TrackingPreference> =>
  trackingOf(await getBookPreferences(bookUuid))

/** Updates the given fields for the book and its linked copies. */
export async function updateTracking(
  dispatch: AppDispatch,
  bookUuid: string,
  change: Partial<TrackingPreference>,
): Promise<void> {
  const value = { ...storedTracking(await getBookPreferences(bookUuid)), ...change }
  await dispatch(
    preferenceEndpoints.endpoints.updateBookPreference.initiate(
      { bookUuid, name: 'tracking', value },
      { track: false },
    ),
  )
}
