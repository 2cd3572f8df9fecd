import { getChapterState } from '#app/features/playback/chapters.ts'
import {
  sleepTimerChapterSet,
  sleepTimerSet,
  sleepTimerUntilSet,
} from '#app/features/playback/playback-slice.ts'
import {
  getCurrentBookChapters,
  getCurrentChapterStateShared,
  getCurrentProgression,
  getPlaybackRate,
  getSleepTimer,
  getSleepTimerRemainingSeconds,
} from '#app/features/playback/selectors.ts'
import type { RootState } from '#app/store/types.ts'

const extensionMs = 300_000
const atLeastOne = (value: number) => Math.max(1, Math.round(value))

/** Turns a time timer into a chapter timer, which ends one chapter after that in which the time would have run out. */
function toChapterTimer(state: RootState) {
  const { chapters, totalDurationSeconds: total } = getCurrentBookChapters(state)
  const current = getCurrentChapterStateShared(state).currentChapterIndex
  if (current < 0) return null
  const secondsLeft = (getSleepTimerRemainingSeconds(state) ?? 0) * getPlaybackRate(state)
  const last = getChapterState(
    chapters,
    getCurrentProgression(state) + secondsLeft / total,
  ).currentChapterIndex
  return sleepTimerChapterSet({ chaptersRemaining: Math.min(chapters.length - current, last - current + 2) })
}

/** The action for a sleep-timer command from the system's own controls, or null when it changes nothing. */
export function sleepCommandAction(state: RootState, { action, value }: { action: string; value?: number }) {
  if (action === 'setEndOfChapter') return sleepTimerChapterSet({ chaptersRemaining: 1 })
  if (action === 'setChapters') return sleepTimerChapterSet({ chaptersRemaining: atLeastOne(value ?? 1) })
  if (action === 'setMinutes') return sleepTimerSet({ durationMs: atLeastOne(value ?? 15) * 60_000 })

  const timer = getSleepTimer(state)
  if (!timer) return null
  if (action === 'cancel') return sleepTimerSet({ durationMs: null })
  if (action === 'extend5')
    return timer.type === 'until'
      ? sleepTimerUntilSet({ expiresAt: timer.expiresAt + extensionMs })
      : sleepTimerSet({ durationMs: (getSleepTimerRemainingSeconds(state) ?? 0) * 1000 + extensionMs })
  if (action !== 'addChapter') return null
  return timer.type === 'chapter'
    ? sleepTimerChapterSet({ chaptersRemaining: timer.chaptersRemaining + 1 })
    : toChapterTimer(state)
}
