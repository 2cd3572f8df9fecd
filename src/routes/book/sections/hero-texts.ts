import { bookOrdinalLabel } from '#app/features/history/labels.ts'

export const heroSeriesLine = ({ name, position }: { name: string; position?: number | null }): string =>
  [name, bookOrdinalLabel(position)].filter(Boolean).join(', ')

const lettersAndDigits = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, '')

/** Returns whether the subtitle only repeats the series and its number, as in many stores. */
export function subtitleRepeatsSeries(subtitle: string, seriesName: string | undefined): boolean {
  const series = lettersAndDigits(seriesName ?? '')
  return series !== '' && lettersAndDigits(subtitle).includes(series)
}
