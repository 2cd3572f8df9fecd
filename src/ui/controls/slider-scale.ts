export type SliderScale = { start: number; stop: number; step: number }

/** Where a value lies between start and stop, in whole percent; 0 where there is no range. */
export function percentOfRange(value: number, { start, stop, step }: SliderScale) {
  const steps = stop / step - start / step
  return steps === 0 ? 0 : Math.round(((value / step - start / step) / steps) * 100)
}

/** The whole multiple of step that lies at this share (0 to 1) of the track. */
export function valueAtShare(share: number, { start, stop, step }: SliderScale) {
  'worklet'
  return Math.round(share * (stop / step - start / step) + start / step) * step
}
