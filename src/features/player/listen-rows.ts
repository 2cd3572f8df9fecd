import { clamp } from 'es-toolkit/math'
import { formatDateLabel, formatEpochDateLabel } from '#app/lib/format.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { parseTimeFragment } from '#app/lib/publication/time-fragments.ts'

export const getHistoryRows = (facts: {
  bookCreatedAt: string | null | undefined
  positionTimestamp: number | null | undefined
  trackCount: number
}): { label: string; value: string }[] => [
  { label: 'Added to library', value: formatDateLabel(facts.bookCreatedAt) ?? 'Unknown' },
  {
    label: 'Last activity',
    value: formatEpochDateLabel(facts.positionTimestamp) ?? 'No listening activity yet',
  },
  { label: 'Tracks', value: String(facts.trackCount) },
]

/** Orders bookmarks and highlights, also those that know only their second in a track. */
export const locatorSortValue = ({ href, locations }: Locator): number =>
  [locations?.totalProgression, locations?.progression].find(Number.isFinite) ??
  parseTimeFragment(href) / 100_000

const wordsOf = (text = '') => text.split(/\s+/).filter(Boolean)

/** Whether the sentence that the voice started with is the one in which the selection begins. */
export function speakStartedAtSelection(
  selection: Pick<Locator, 'text'>,
  started: Pick<Locator, 'text'>,
): boolean {
  const spoken = wordsOf(started.text?.highlight)
  const probe = wordsOf(selection.text?.highlight).slice(0, clamp(spoken.length, 1, 6))
  if (!probe[0] || !spoken.includes(probe[0])) return false
  const run = [...wordsOf(selection.text?.before).slice(-3), ...probe]
  const context = [...wordsOf(started.text?.before), ...spoken, ...wordsOf(started.text?.after)]
  return ` ${context.join(' ')} `.includes(` ${run.join(' ')} `)
}
