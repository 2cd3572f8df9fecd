import { logger } from '#app/core/logging/logger.ts'
import { nativePlayer } from '#app/core/native/native-player.ts'
import { readBook } from '#app/features/playback/cached-reads.ts'
import { beginPlaying } from '#app/features/playback/open/begin-playing.ts'
import { hasNewAddresses } from '#app/features/playback/open/outdated-session.ts'
import { bookOpened } from '#app/features/playback/playback-slice.ts'
import {
  getAudioBookUuid,
  getCurrentlyPlayingFormat,
  getCurrentTrack,
  getIsAudioLoading,
} from '#app/features/playback/selectors.ts'
import { askServersBeforePlaying } from '#app/features/positions/server-sync/listeners.ts'
import { playPressed } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import type { AppDispatch, RootState } from '#app/store/types.ts'

const LOAD_WAIT_MS = 20_000

/** Opens a book whose audio couldn't be loaded, such as while its server was away, or has moved since. */
function openAgain(state: RootState, dispatch: AppDispatch): void {
  const bookUuid = getAudioBookUuid(state)
  const format = getCurrentTrack(state)?.format ?? getCurrentlyPlayingFormat(state)
  if (bookUuid && format && format !== 'ebook')
    dispatch(bookOpened({ bookUuid, format, surface: 'listen', autoPlay: true }))
  else logger.warn('Play ignored: no current track loaded')
}

export function startPlayCommandListeners(): void {
  onAction(playPressed, async ({ payload: { automaticRewind } }, store) => {
    // Media keys work while a book loads, and its position is the beginning until then
    if (getIsAudioLoading(store.getState()))
      await store.condition((_action, state) => !getIsAudioLoading(state), LOAD_WAIT_MS)
    // The following takes a moment, in which Pause can be pressed
    const pausesBefore = nativePlayer.getPauseCount()
    const state = store.getState()
    const track = getCurrentTrack(state)
    // The list of a show is long, and its episodes keep their names
    const book = track && !track.isEpisode && (await readBook(store.dispatch, track.bookUuid))
    if (!track || (book && (await hasNewAddresses(book, track)))) return openAgain(state, store.dispatch)
    await beginPlaying(store, {
      automaticRewind,
      pausesBefore,
      beforehand: () => askServersBeforePlaying(store, track.bookUuid),
    })
  })
}
