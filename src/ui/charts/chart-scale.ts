export type ChartBar = {
  seconds: number
  /** Empty for a bar without a label. */
  label: string
}

/** Returns one bar for each day. Only the first and the last have a label. */
export const daysToBars = (
  days: readonly { seconds: number; dayStartMs: number }[],
  formatLabel: (dayStartMs: number) => string,
): ChartBar[] =>
  days.map(({ seconds, dayStartMs }, index) => ({
    seconds,
    label: index === 0 || index === days.length - 1 ? formatLabel(dayStartMs) : '',
  }))

/** Returns the top of the axis in seconds: a multiple of a step size that suits the largest bar. */
export function axisTop(peakSeconds: number) {
  const minutes = peakSeconds / 60
  const step = minutes > 240 ? 120 : minutes > 120 ? 60 : minutes > 60 ? 30 : 15
  return Math.max(step, Math.ceil(minutes / step) * step) * 60
}

export function axisLabel(seconds: number) {
  const minutes = Math.round(seconds / 60)
  if (minutes < 60) return `${minutes}m`
  const hours = minutes / 60
  return `${Number.isInteger(hours) ? hours : hours.toFixed(1)}h`
}
