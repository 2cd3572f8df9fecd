import type { Middleware } from '@reduxjs/toolkit'
import { audioBufferedPositionChanged, audioPositionChanged, type BookshelfState } from './bookshelf-slice.ts'
import { playbackClock } from './playback-clock.ts'

/** Feeds the clock. Position reports stop here and never reach the reducers. */
const createPlaybackClockMiddleware = (): Middleware<object, { bookshelf: BookshelfState }> => (store) => {
  let lastAnchor: BookshelfState['positionAnchor'] | undefined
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
    const { positionAnchor, currentTrack } = store.getState().bookshelf
    if (positionAnchor !== lastAnchor) {
      lastAnchor = positionAnchor
      playbackClock.anchor(positionAnchor.seconds)
    }
    if (!currentTrack) playbackClock.setBufferedPosition(0)
    return result
  }
}

export const playbackClockMiddleware = createPlaybackClockMiddleware()
