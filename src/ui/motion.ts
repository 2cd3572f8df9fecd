/** Of a fling's speed, how much is left after each millisecond. */
export const DECELERATION_RATE = 0.998

export const springPreset = (duration: number, bounce: number) => ({ duration, dampingRatio: 1 - bounce })
export const SMOOTH = springPreset(500, 0)
export const SNAPPY = springPreset(400, 0.15)

/** Where a fling comes to rest. The speed is in points a second. */
export function projectDecel(position: number, velocity: number, rate = DECELERATION_RATE) {
  'worklet'
  return position + ((velocity / 1000) * rate) / (1 - rate)
}
