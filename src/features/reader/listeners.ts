import { logger } from '#app/core/logging/logger.ts'
import { closePublication, isPublicationRetained } from '#app/core/native/native-player.ts'
import { speakStopped } from '#app/features/narration/speak/slice.ts'
import { isBookOpened } from '#app/features/playback/playback-slice.ts'
import { getCurrentlyPlayingBookUuid, getIsPlaying } from '#app/features/playback/selectors.ts'
import { mediaSessionExited } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import type { RootState } from '#app/store/types.ts'

const REOPEN_WINDOW_MS = 2000

const audioPlays = (state: RootState, bookUuid: string) =>
  getIsPlaying(state) && getCurrentlyPlayingBookUuid(state) === bookUuid
const speechReads = ({ speak }: RootState, bookUuid: string) =>
  speak.bookUuid === bookUuid && speak.status !== 'idle'

async function evict(bookUuid: string, message: string) {
  logger.info(`[voduroEviction] ${message}`, { bookUuid })
  await closePublication(bookUuid).catch((error: unknown) =>
    logger.warn('[voduroEviction] closePublication failed', { error }),
  )
}

/** Closes a book's publication once its reader has been left and neither audio nor speech needs it. */
export function startVoduroEvictionListeners(): void {
  let keptForSpeech: string | null = null

  onAction(mediaSessionExited, async ({ payload: { bookUuid } }, api) => {
    const keep = (reason: string) =>
      logger.debug(`[voduroEviction] keeping publication, ${reason}`, { bookUuid })
    if (audioPlays(api.getState(), bookUuid)) return keep('audio still playing')
    if (speechReads(api.getState(), bookUuid)) {
      keptForSpeech = bookUuid
      return keep('Speak still reading')
    }
    if (
      await api.condition(
        (action) => isBookOpened(action) && action.payload.bookUuid === bookUuid,
        REOPEN_WINDOW_MS,
      )
    )
      return keep('book re-opened within debounce')
    if (isPublicationRetained(bookUuid)) return keep('its page has laid it out again')
    if (!audioPlays(api.getState(), bookUuid) && !speechReads(api.getState(), bookUuid))
      await evict(bookUuid, 'closing publication + evicting reader webview')
  })

  onAction(isBookOpened, ({ payload: { bookUuid } }) => {
    if (keptForSpeech === bookUuid) keptForSpeech = null
  })

  onAction(speakStopped, async (_action, api) => {
    const { bookUuid } = api.getOriginalState().speak
    if (!bookUuid || bookUuid !== keptForSpeech) return
    keptForSpeech = null
    if (!audioPlays(api.getState(), bookUuid)) await evict(bookUuid, 'closing publication Speak kept open')
  })
}
