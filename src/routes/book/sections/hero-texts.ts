import { bookOrdinalLabel } from '#app/features/history/labels.ts'

export const heroSeriesLine = ({ name, position }: { name: string; position?: number | null }): string =>
  [name, bookOrdinalLabel(position)].filter(Boolean).join(', ')

const lettersAndDigits = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, '')

/** Stores often put the series and its number into the subtitle, where it would stand twice. */
export function subtitleRepeatsSeries(subtitle: string, seriesName: string | undefined): boolean {
  const series = lettersAndDigits(seriesName ?? '')
  return series !== '' && lettersAndDigits(subtitle).includes(series)
}
