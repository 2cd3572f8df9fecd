type Range = { min: number; max: number; step: number }

const round = (value: number, decimals: number) => Math.round(value * 10 ** decimals) / 10 ** decimals
export const formatNumber = (value: number, decimalPlaces: number) =>
  round(value, decimalPlaces).toFixed(decimalPlaces)

const decimalsOf = (step: number) => String(step).split('.')[1]?.length ?? 0
export const roundToStep = (value: number, step: number) => round(value, decimalsOf(step))

/** A value within a hair of its bound stands at it: sums of steps are never exact. */
export function canStep(value: number, direction: -1 | 1, { min, max, step }: Range) {
  const tolerance = 10 ** -(decimalsOf(step) + 2)
  return direction < 0 ? value > min + tolerance : value < max - tolerance
}

/** One step from the nearest place of the grid that starts at the minimum. */
export function stepped(value: number, direction: -1 | 1, { min, max, step }: Range) {
  const snapped = roundToStep(min + Math.round((value - min) / step) * step, step)
  return roundToStep(Math.min(Math.max(snapped + direction * step, min), max), step)
}
