import { isBookOpened } from '#app/features/playback/playback-slice.ts'
import { getCurrentlyPlayingBookUuid, getCurrentTrack } from '#app/features/playback/selectors.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'
import { playerTrackChanged } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'

/** For so long after a book was opened, text and sound may still be on their way to the stored place. */
const OPEN_WINDOW_MS = 15_000

/** The last opened book. */
const opened = { bookUuid: '', at: 0 }
export const isInOpenWindow = (bookUuid: string): boolean =>
  opened.bookUuid === bookUuid && !hasPassed(OPEN_WINDOW_MS, opened.at)

export function startOpenWindowListeners(): void {
  onAction(isBookOpened, ({ payload }) => {
    // A chosen place can be before the stored one
    const isAtChosenPlace = 'seekToHref' in payload && payload.seekToHref !== undefined
    Object.assign(opened, { bookUuid: payload.bookUuid, at: isAtChosenPlace ? 0 : Date.now() })
  })
  // The reader follows a listener who goes back
  onAction(playerTrackChanged, ({ payload }, store) => {
    const state = store.getState()
    const isOpen = getCurrentTrack(state)?.bookUuid === getCurrentlyPlayingBookUuid(state)
    if (isOpen && !payload.follows) opened.at = 0
  })
}
