import { bookOrdinalLabel } from '#app/features/history/labels.ts'
import type { SeriesRunEntry } from '#app/features/history/series-run.ts'
import { isDated, midnightOf, shortDate } from '#app/lib/time/days.ts'

export function relativeDay(time: number | null, now: number): string | null {
  if (!isDated(time)) return null
  if (time >= midnightOf(now)) return 'today'
  return time >= midnightOf(now, 1) ? 'yesterday' : shortDate(time, now)
}

export const entryOrdinal = ({ position, order }: SeriesRunEntry): string =>
  bookOrdinalLabel(position) ?? `Book ${order}`

export const bookLine = (entry: SeriesRunEntry): string => `${entryOrdinal(entry)} · ${entry.title}`
