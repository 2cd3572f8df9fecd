import { type Action, isAnyOf } from '@reduxjs/toolkit'
import { logger } from '#app/core/logging/logger.ts'
import { extendReadingSession, startReadingSession } from '#app/database/shelves/reading-sessions.ts'
import {
  speakPlayingChanged,
  speakRequested,
  speakSentenceChanged,
} from '#app/features/narration/speak/slice.ts'
import { getIsPlaying } from '#app/features/playback/selectors.ts'
import {
  bookDoubleTapped,
  bookLocatorChanged,
  bookmarkPressed,
  navItemPressed,
  voduroSessionEnded,
} from '#app/store/actions.ts'
import { onAction, startAppListening } from '#app/store/listening.ts'
import { startListeningTimeListener } from './listening-time.ts'
import { creditForGap, type HeldSession, shouldWrite, startsNewSession } from './session-time.ts'

/** The row is a promise, so that pages that are turned while it is written belong to the same session. */
let held: (HeldSession & { row: Promise<string> }) | null = null

/** A voice reads also while the reader is closed. */
const voiceReads = isAnyOf(speakRequested, speakSentenceChanged, speakPlayingChanged)
const someoneReads = isAnyOf(
  bookLocatorChanged,
  bookDoubleTapped,
  navItemPressed,
  bookmarkPressed,
  voiceReads,
)

/** The reader goes where the book was read on another device, or reports the page that it was given. */
const onlyShows = (action: Action): boolean =>
  (navItemPressed.match(action) && action.payload.follows === true) ||
  (bookLocatorChanged.match(action) && action.payload.initial === true)

export function startHistoryListeners(): void {
  startListeningTimeListener()

  onAction(someoneReads, async (action, api) => {
    const { payload } = action
    const bookUuid = 'bookUuid' in payload ? payload.bookUuid : api.getState().speak.bookUuid
    if (getIsPlaying(api.getState()) || !bookUuid) return
    // Only the first page that an opened book shows begins a session
    if (onlyShows(action) && held?.bookUuid === bookUuid) return
    const now = Date.now()
    const format = 'format' in payload ? payload.format : 'ebook'
    if (!held || startsNewSession(held, bookUuid, now)) {
      const row = startReadingSession(bookUuid, format, now)
      held = { row, bookUuid, lastEventAt: now, lastWriteAt: now, seconds: 0 }
    } else {
      const wasPaused = voiceReads(action) && api.getOriginalState().speak.status === 'paused'
      if (!wasPaused) held.seconds = creditForGap(held, now)
      held.lastEventAt = now
      if (!shouldWrite(held, now)) return
      held.lastWriteAt = now
    }
    const session = held
    const { row, seconds } = session
    try {
      const uuid = await row
      if (seconds) await extendReadingSession(uuid, now, seconds)
    } catch (error) {
      logger.warn('[ReadingSession] write failed', error)
      // The next event starts a new session
      if (held === session) held = null
    }
  })

  startAppListening({
    // While the book plays, the time counts as listening
    predicate: (action, state, before) =>
      voduroSessionEnded.match(action) || (getIsPlaying(state) && !getIsPlaying(before)),
    async effect() {
      const session = held
      held = null
      if (!session) return
      const now = Date.now()
      try {
        await extendReadingSession(await session.row, now, creditForGap(session, now))
      } catch (error) {
        logger.warn('[ReadingSession] close failed', error)
      }
    },
  })
}
