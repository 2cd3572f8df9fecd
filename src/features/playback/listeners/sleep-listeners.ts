import type { Action } from '@reduxjs/toolkit'
import { logger } from '#app/core/logging/logger.ts'
import { nativePlayer } from '#app/core/native/native-player.ts'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'
import { audioChapterTiming } from '#app/features/playback/chapters.ts'
import { LAST_REPORT_SECONDS } from '#app/features/playback/playback-clock.ts'
import {
  audioPositionChanged,
  audioTrackChanged,
  bookOpened,
  isPlayingChanged,
  sleepTimerChapterDecrement,
  sleepTimerChapterSet,
  sleepTimerCleared,
} from '#app/features/playback/playback-slice.ts'
import {
  getCurrentChapterStateShared,
  getCurrentTrack,
  getChapterIndexAt,
  getHeldBook,
  getIsPlaying,
  getPosition,
  getSleepTimer,
} from '#app/features/playback/selectors.ts'
import { shouldRetireSleepTimerOnOpen, sleepTimerRemainingMs } from '#app/features/playback/sleep-timer.ts'
import { sleepTimerRanOut } from '#app/store/actions.ts'
import { onAction, startAppListening } from '#app/store/listening.ts'
import type { AppDispatch, RootState } from '#app/store/types.ts'

async function pauseForSleep(dispatch: AppDispatch) {
  dispatch(sleepTimerRanOut())
  await nativePlayer.pause()
  dispatch(sleepTimerCleared())
}

/** The timer goes on in a linked copy, such as the readaloud of the audiobook that was playing. */
const isSameBook = async (from: string, to: string) => (await entryMemberUuidsOf(from)).includes(to)

function startRetirementListeners() {
  startAppListening({
    predicate(_, now, before) {
      const [from, to] = [getCurrentTrack(before)?.bookUuid, getCurrentTrack(now)?.bookUuid]
      return Boolean(from && to && from !== to && getSleepTimer(now))
    },
    async effect(_, listener) {
      const from = getCurrentTrack(listener.getOriginalState())!.bookUuid
      const to = getCurrentTrack(listener.getState())!.bookUuid
      if (!(await isSameBook(from, to))) listener.dispatch(sleepTimerCleared())
    },
  })
  onAction(bookOpened, async ({ payload: { bookUuid, format } }, listener) => {
    const { sleepTimer, currentTrack } = listener.getOriginalState().playback
    const from = currentTrack?.bookUuid
    const open = {
      hasSleepTimer: sleepTimer !== null,
      previousTrackBookUuid: from,
      openedBookUuid: bookUuid,
      openedFormat: format,
    }
    if (!from || !shouldRetireSleepTimerOnOpen(open) || (await isSameBook(from, bookUuid))) return
    logger.info('[sleepTimer] retiring the timer: a different audio book was opened', {
      from,
      to: bookUuid,
    })
    listener.dispatch(sleepTimerCleared())
  })
}

/** A new track counts at once, as its first position is reported only after some of it was heard. */
const hasMoved = (action: Action, state: RootState) =>
  audioPositionChanged.match(action) || (audioTrackChanged.match(action) && getIsPlaying(state))

export function startSleepTimerListeners(): void {
  startRetirementListeners()

  startAppListening({
    predicate: hasMoved,
    async effect(_, listener) {
      const timer = getSleepTimer(listener.getState())
      if (timer && timer.type !== 'chapter' && sleepTimerRemainingMs(timer) === 0)
        await pauseForSleep(listener.dispatch)
    },
  })
  // A deadline that passed during a pause must not stop the next morning's listening
  onAction(isPlayingChanged, ({ payload }, listener) => {
    const timer = getSleepTimer(listener.getState())
    if (payload.isPlaying && timer?.type === 'until' && sleepTimerRemainingMs(timer) === 0)
      listener.dispatch(sleepTimerCleared())
  })

  /** Where the countdown last stood. Its chapter has another number once earlier ones are recorded. */
  let lastPlace: { uri: string; seconds: number; secondsLeft: number } | null = null
  startAppListening({
    predicate: (action, state) => hasMoved(action, state) || sleepTimerChapterSet.match(action),
    async effect(action, listener) {
      const state = listener.getState()
      if (getSleepTimer(state)?.type !== 'chapter') {
        lastPlace = null
        return
      }
      const chapter = getCurrentChapterStateShared(state)
      const track = getCurrentTrack(state)
      const index = chapter.currentChapterIndex
      if (index < 0 || !track) return
      const { elapsedSeconds, durationSeconds } = audioChapterTiming(chapter)
      const before = sleepTimerChapterSet.match(action) ? null : lastPlace
      lastPlace = {
        uri: track.uri,
        seconds: getPosition(),
        secondsLeft: durationSeconds - elapsedSeconds,
      }
      // An episode of a show that the listener picks begins the count anew
      const isPicked =
        !!before && before.secondsLeft > LAST_REPORT_SECONDS && !!getHeldBook(state, track.bookUuid)?.podcast
      // A paused player is only moved, as when it follows the text that is read
      const isHeard = getIsPlaying(state) && !isPicked
      const from = before && isHeard ? getChapterIndexAt(state, before) : -1
      const passed = from < 0 ? 0 : index - from
      for (let count = 0; count < passed; count++) listener.dispatch(sleepTimerChapterDecrement())
      const timer = getSleepTimer(listener.getState())
      if (timer?.type === 'chapter' && timer.chaptersRemaining <= 0) await pauseForSleep(listener.dispatch)
    },
  })
}
