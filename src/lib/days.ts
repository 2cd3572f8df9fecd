/* Days as the reader lives them. They are counted by the calendar: two of them a year don't have 24 hours. */

/** When the day of that moment began, or the one so many days before it. */
export const midnightOf = (time: number, daysBefore = 0): number =>
  // this moves the hands of a wall clock, so it comes out right whatever the days' lengths
  new Date(time).setHours(-24 * daysBefore, 0, 0, 0)

/** The midnights of so many days in a row, the last of them that of the moment given. */
export const daysUntil = (time: number, count: number): number[] =>
  Array.from({ length: count }, (_, at) => midnightOf(time, count - 1 - at))
