import { isAnyOf } from '@reduxjs/toolkit'
import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { getBooksInUse, getHeldPreferences } from '#app/features/playback/selectors.ts'
import { type MusicSourceSettings, normalizeRouteProfiles } from '#app/lib/music/levels.ts'
import { HAS_MUSIC } from '#app/platform/system.ts'
import { playbackEnded, sleepTimerRanOut } from '#app/store/actions.ts'
import { onAction, startAppListening } from '#app/store/listening.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import type { RootState } from '#app/store/types.ts'

/** A book that loses its copy goes on in another one within this time. */
const NEXT_BOOK_MS = 2000

const musicSourceSettings = (preferences: GlobalPreferences): MusicSourceSettings => ({
  profiles: normalizeRouteProfiles(preferences.musicRouteProfiles),
  normalize: preferences.musicNormalize,
  duckMode: preferences.musicDuckMode,
  carUids: preferences.musicRouteCars,
  notCarUids: preferences.musicRouteNotCars,
})

/** Updates the music player when preferences change. It isn't loaded before music is switched on. */
export function startMusicListeners(): void {
  if (!HAS_MUSIC) return
  const { getGlobalPreferences, updateGlobalPreference } = preferenceEndpoints.endpoints
  let hasBeenOn = false
  onAction(
    isAnyOf(getGlobalPreferences.matchFulfilled, updateGlobalPreference.matchFulfilled),
    async (_action, api) => {
      const preferences = getHeldPreferences(api.getState())
      hasBeenOn ||= preferences?.showMusicServer === true
      if (!preferences || !hasBeenOn) return
      const { musicPlayer } = await import('#app/platform/music-player.ts')
      if (preferences.showMusicServer) musicPlayer.musicSourceSetSettings(musicSourceSettings(preferences))
      else musicPlayer.musicSourceStop()
    },
  )
  async function pause() {
    if (hasBeenOn) (await import('#app/platform/music-player.ts')).musicPlayer.musicSourcePause()
  }
  // The music's controls are in the book's player, which is hidden after the end
  onAction(isAnyOf(sleepTimerRanOut, playbackEnded), pause)
  // The user has closed it, or the book is gone
  const isClosed = (state: RootState) => !getBooksInUse(state).length
  startAppListening({
    predicate: (_action, state, before) => isClosed(state) && !isClosed(before),
    async effect(_action, { condition }) {
      if (!(await condition((_, state) => !isClosed(state), NEXT_BOOK_MS))) await pause()
    },
  })
}
