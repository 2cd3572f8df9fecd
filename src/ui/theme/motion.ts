/** The fraction of a fling's speed that remains after each millisecond. */
const DECELERATION_RATE = 0.998

const springPreset = (duration: number, bounce: number) => ({ duration, dampingRatio: 1 - bounce })
export const SMOOTH = springPreset(500, 0)
export const SNAPPY = springPreset(400, 0.15)

/** Returns where a fling ends. The speed is in points per second. */
export function projectDecel(position: number, velocity: number, rate = DECELERATION_RATE) {
  'worklet'
  return position + ((velocity / 1000) * rate) / (1 - rate)
}
