import { beginPlaying } from '#app/features/playback/open/begin-playing.ts'
import { getCurrentTrack, getIsAudioLoading } from '#app/features/playback/selectors.ts'
import { askServersBeforePlaying } from '#app/features/positions/server-sync/listeners.ts'
import { playPressed } from '#app/store/actions.ts'
import { startAppListening } from '#app/store/listening.ts'

const LOAD_WAIT_MS = 20_000

export function startPlayCommandListeners(): void {
  startAppListening({
    actionCreator: playPressed,
    async effect({ payload: { automaticRewind } }, store) {
      // Media keys work while a book loads, and its position is the beginning until then
      if (getIsAudioLoading(store.getState()))
        await store.condition((_action, state) => !getIsAudioLoading(state), LOAD_WAIT_MS)
      const bookUuid = getCurrentTrack(store.getState())?.bookUuid
      await beginPlaying(store, {
        automaticRewind,
        beforehand: async () => bookUuid && askServersBeforePlaying(store, bookUuid),
      })
    },
  })
}
