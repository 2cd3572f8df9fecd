import { createListeners } from '#app/lib/async/listeners.ts'

/** The last position that is reported of a track can be this long before its end, as it is reported twice a second. */
export const LAST_REPORT_SECONDS = 3

const zero = { position: 0, buffered: 0, beforeAnchor: 0 }
const clock = { ...zero }
const subscribers = createListeners()

function update(field: 'position' | 'buffered', seconds: number) {
  if (clock[field] === seconds) return
  clock[field] = seconds
  subscribers.call()
}

/**
 * The play position, in seconds within the current track. It changes twice a second, so it lives outside the store:
 * a tick redraws only what shows the time.
 */
export const playbackClock = {
  getPosition: () => clock.position,
  getBufferedPosition: () => clock.buffered,
  /** Where the previous track had got to, for effects that run after a track change. */
  getPositionBeforeAnchor: () => clock.beforeAnchor,
  setPosition: (seconds: number) => update('position', seconds),
  setBufferedPosition: (seconds: number) => update('buffered', seconds),
  anchor: (seconds: number) => {
    clock.beforeAnchor = clock.position
    update('position', seconds)
  },
  subscribe: subscribers.add,
  reset: () => {
    Object.assign(clock, zero)
    subscribers.clear()
  },
}
