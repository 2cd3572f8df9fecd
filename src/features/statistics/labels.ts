const weekdays = ['Sundays', 'Mondays', 'Tuesdays', 'Wednesdays', 'Thursdays', 'Fridays', 'Saturdays']
export const weekdayName = (index: number): string => weekdays[index] ?? ''

export const hourLabel = (hour: number): string => `${hour % 12 || 12} ${hour < 12 ? 'AM' : 'PM'}`

const day = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' })
/** Without the year, as charts only have the last days. */
export const chartDayLabel = (time: number): string => day.format(time)
