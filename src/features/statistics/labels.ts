const weekdays = ['Sundays', 'Mondays', 'Tuesdays', 'Wednesdays', 'Thursdays', 'Fridays', 'Saturdays']
export const weekdayName = (index: number): string => weekdays[index] ?? ''

export const hourLabel = (hour: number): string => `${hour % 12 || 12} ${hour < 12 ? 'AM' : 'PM'}`

/** Without the year, as charts only have the last days. */
export const shortDateLabel = (time: number): string =>
  new Date(time).toLocaleDateString(undefined, { month: 'short', day: 'numeric' })
