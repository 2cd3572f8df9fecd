import { countOf } from '#app/lib/text/format.ts'

/** Returns "None", "1 book" or "2 books". */
export const countLabel = (count: number, noun: string): string => (count ? countOf(count, noun) : 'None')

export function readingGoalLabel(minutes: number | null): string {
  if (!minutes) return 'Off'
  return `${minutes % 60 ? `${minutes} minutes` : countLabel(minutes / 60, 'hour')} a day`
}
