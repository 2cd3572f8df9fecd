type Range = { min: number; max: number; step: number }

const round = (value: number, decimals: number) => Math.round(value * 10 ** decimals) / 10 ** decimals
export const formatNumber = (value: number, decimalPlaces: number) =>
  round(value, decimalPlaces).toFixed(decimalPlaces)

const decimalsOf = (step: number) => String(step).split('.')[1]?.length ?? 0
export const roundToStep = (value: number, step: number) => round(value, decimalsOf(step))

/**
 * Returns whether another step is possible. A value that almost equals its limit counts as equal, because sums of steps
 * are inexact.
 */
export function canStep(value: number, direction: -1 | 1, { min, max, step }: Range) {
  const tolerance = 10 ** -(decimalsOf(step) + 2)
  return direction < 0 ? value > min + tolerance : value < max - tolerance
}

/** Returns the value after one step, starting from the nearest multiple of the step above the minimum. */
export function stepped(value: number, direction: -1 | 1, { min, max, step }: Range) {
  const snapped = roundToStep(min + Math.round((value - min) / step) * step, step)
  return roundToStep(Math.min(Math.max(snapped + direction * step, min), max), step)
}
