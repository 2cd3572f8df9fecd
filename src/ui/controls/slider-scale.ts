export type SliderScale = {
  start: number
  stop: number
  /** Dragged values are multiples of it. */
  step: number
}

/** Returns the position of a value between start and stop as an integer percentage, or 0 for an empty range. */
export function percentOfRange(value: number, { start, stop, step }: SliderScale) {
  const steps = stop / step - start / step
  return steps === 0 ? 0 : Math.round(((value / step - start / step) / steps) * 100)
}

/** Returns the multiple of `step` at this fraction of the track. */
export function valueAtShare(share: number, { start, stop, step }: SliderScale) {
  'worklet'
  return Math.round(share * (stop / step - start / step) + start / step) * step
}
