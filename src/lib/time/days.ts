/* Calendar days in local time. Two days a year don't have 24 hours, so they can't be counted by milliseconds. */

/** The midnight at which the day of `time` began, or the day so many days before. */
export const midnightOf = (time: number, daysBefore = 0): number =>
  // A negative hour counts in calendar days, so it is right whatever the days' lengths
  new Date(time).setHours(-24 * daysBefore, 0, 0, 0)

/** The midnights of `count` days in a row. The last one is that of `time`. */
export const daysUntil = (time: number, count: number): number[] =>
  Array.from({ length: count }, (_, at) => midnightOf(time, count - 1 - at))

/** Nobody knows when the places of an imported history were read, so they have the first moments of 1970. */
export const isDated = (time: number | null | undefined): time is number => !!time && time > 1000

/** "Dec 29" or "Tue, Dec 29", with the year unless it is the present one. */
export function shortDate(time: number, now = Date.now(), weekday?: 'short'): string {
  const date = new Date(time)
  const year = date.getFullYear() === new Date(now).getFullYear() ? undefined : 'numeric'
  return date.toLocaleDateString(undefined, { weekday, year, month: 'short', day: 'numeric' })
}

/** "4:05 PM" */
export const formatClockTime = (time: number): string =>
  // A kept Intl.DateTimeFormat would go on in the time zone in which it was made
  new Date(time).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })
