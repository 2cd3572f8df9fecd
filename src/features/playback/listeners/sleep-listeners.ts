import { isAnyOf } from '@reduxjs/toolkit'
import { logger } from '#app/core/logging/logger.ts'
import { nativePlayer } from '#app/core/native/native-player.ts'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'
import {
  audioPositionChanged,
  bookOpened,
  isPlayingChanged,
  sleepTimerChapterDecrement,
  sleepTimerChapterSet,
  sleepTimerCleared,
} from '#app/features/playback/playback-slice.ts'
import {
  getCurrentChapterStateShared,
  getCurrentTrack,
  getSleepTimer,
} from '#app/features/playback/selectors.ts'
import { shouldRetireSleepTimerOnOpen, sleepTimerRemainingMs } from '#app/features/playback/sleep-timer.ts'
import { sleepTimerRanOut } from '#app/store/actions.ts'
import { startAppListening } from '#app/store/listening.ts'
import type { AppDispatch } from '#app/store/types.ts'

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
  startAppListening({
    actionCreator: bookOpened,
    async effect({ payload: { bookUuid, format } }, listener) {
      const { sleepTimer, currentTrack } = listener.getOriginalState().playback
      const from = currentTrack?.bookUuid ?? null
      const open = {
        hasSleepTimer: sleepTimer !== null,
        previousTrackBookUuid: from,
        openedBookUuid: bookUuid,
        openedFormat: format,
      }
      if (!shouldRetireSleepTimerOnOpen(open) || (await isSameBook(from!, bookUuid))) return
      logger.info('[sleepTimer] retiring the timer: a different audio book was opened', {
        from,
        to: bookUuid,
      })
      listener.dispatch(sleepTimerCleared())
    },
  })
}

export function startSleepTimerListeners(): void {
  startRetirementListeners()

  startAppListening({
    actionCreator: audioPositionChanged,
    async effect(_, listener) {
      const timer = getSleepTimer(listener.getState())
      if (timer && timer.type !== 'chapter' && sleepTimerRemainingMs(timer) === 0)
        await pauseForSleep(listener.dispatch)
    },
  })
  // A deadline that passed during a pause must not stop the next morning's listening
  startAppListening({
    actionCreator: isPlayingChanged,
    effect({ payload }, listener) {
      const timer = getSleepTimer(listener.getState())
      if (payload.isPlaying && timer?.type === 'until' && sleepTimerRemainingMs(timer) === 0)
        listener.dispatch(sleepTimerCleared())
    },
  })

  /** The chapter in which the countdown last stood, and its book: a linked copy can have others. */
  let chapterMark: { index: number; bookUuid: string | undefined } | null = null
  startAppListening({
    matcher: isAnyOf(audioPositionChanged, sleepTimerChapterSet),
    async effect(action, listener) {
      if (getSleepTimer(listener.getState())?.type !== 'chapter') {
        chapterMark = null
        return
      }
      const index = getCurrentChapterStateShared(listener.getState()).currentChapterIndex
      if (index < 0) return
      const bookUuid = getCurrentTrack(listener.getState())?.bookUuid
      const isCounted = !sleepTimerChapterSet.match(action) && chapterMark?.bookUuid === bookUuid
      const passed = isCounted ? index - chapterMark!.index : 0
      chapterMark = { index, bookUuid }
      for (let count = 0; count < passed; count++) listener.dispatch(sleepTimerChapterDecrement())
      const timer = getSleepTimer(listener.getState())
      if (timer?.type === 'chapter' && timer.chaptersRemaining <= 0) await pauseForSleep(listener.dispatch)
    },
  })
}
