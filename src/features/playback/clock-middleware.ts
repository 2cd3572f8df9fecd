import type { Middleware } from '@reduxjs/toolkit'
import { playbackClock } from './playback-clock.ts'
import { audioBufferedPositionChanged, audioPositionChanged, type PlaybackState } from './playback-slice.ts'

/** Feeds the clock. Position reports stop here and never reach the reducers. */
const createPlaybackClockMiddleware = (): Middleware<object, { playback: PlaybackState }> => (store) => {
  let lastAnchor: PlaybackState['positionAnchor'] | undefined
  return (next) => (action) => {
    if (audioPositionChanged.match(action)) {
      playbackClock.setPosition(action.payload.position)
      return action
    }
    if (audioBufferedPositionChanged.match(action)) {
      playbackClock.setBufferedPosition(action.payload.position)
      return action
    }
    const result = next(action)
    const { positionAnchor, currentTrack } = store.getState().playback
    if (positionAnchor !== lastAnchor) {
      lastAnchor = positionAnchor
      playbackClock.anchor(positionAnchor.seconds)
    }
    if (!currentTrack) playbackClock.setBufferedPosition(0)
    return result
  }
}

export const playbackClockMiddleware = createPlaybackClockMiddleware()
