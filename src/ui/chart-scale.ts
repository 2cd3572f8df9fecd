export type ChartBar = {
  seconds: number
  /** Empty for none. */
  label: string
}

/** One bar for each day, of which only the first and the last are labelled. */
export const daysToBars = (
  days: readonly { seconds: number; dayStartMs: number }[],
  formatLabel: (dayStartMs: number) => string,
): ChartBar[] =>
  days.map(({ seconds, dayStartMs }, index) => ({
    seconds,
    label: index === 0 || index === days.length - 1 ? formatLabel(dayStartMs) : '',
  }))

/** The top of the axis, in seconds: whole steps of a size that fits the largest bar. */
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
