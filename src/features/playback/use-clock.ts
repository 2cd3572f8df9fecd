import { useCallback, useSyncExternalStore } from 'react'
import { useStore } from 'react-redux'
import type { RootState } from '#app/store/types.ts'
import { playbackClock } from './playback-clock.ts'

/**
 * Like `useAppSelector`, for selectors that read the playback clock. The selector must return a primitive or a
 * memoised value. While `live` is false, changes don't draw the caller again.
 */
export function usePlaybackClockSelector<T>(select: (state: RootState) => T, live = true): T {
  const store = useStore<RootState>()
  const subscribe = useCallback(
    (notify: () => void) => {
      if (!live) return () => {}
      const leaveStore = store.subscribe(notify)
      const leaveClock = playbackClock.subscribe(notify)
      return () => {
        leaveStore()
        leaveClock()
      }
    },
    [store, live],
  )
  return useSyncExternalStore(subscribe, () => select(store.getState()))
}

/** Seconds within the current track. The caller is drawn again at every tick. */
export const usePlaybackPosition = (): number =>
  useSyncExternalStore(playbackClock.subscribe, playbackClock.getPosition)
export const useBufferedPosition = (): number =>
  useSyncExternalStore(playbackClock.subscribe, playbackClock.getBufferedPosition)
