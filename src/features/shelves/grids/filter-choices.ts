import type { BookFormat } from '#app/database/schema.ts'
import type { SortDirection } from '#app/features/library/slice.ts'

export type Choice<Value = string> = { label: string; value: Value }
type FilterSource = { uuid: string; name: string }
export type FilterValues = {
  formatFilter: BookFormat | null
  /** "all", or a value of `STATUS_CHOICES`. */
  statusFilter: string
  /** "all", or a value of `DEVICE_CHOICES`. */
  downloadFilter: string
  sourceFilter: string | null
  sources: readonly FilterSource[]
}

export const SORT_CHOICES: readonly Choice[] = [
  { label: 'Title', value: 'title' },
  { label: 'Author', value: 'author' },
  { label: 'Recent', value: 'recent' },
]
export const FORMAT_CHOICES: readonly Choice<BookFormat>[] = [
  { label: 'Ebooks', value: 'ebook' },
  { label: 'Audiobooks', value: 'audiobook' },
  { label: 'Readalouds', value: 'readaloud' },
]
export const STATUS_CHOICES: readonly Choice[] = [
  { label: 'Unread', value: 'unread' },
  { label: 'Reading', value: 'reading' },
  { label: 'Finished', value: 'finished' },
]
export const DEVICE_CHOICES: readonly Choice[] = [
  { label: 'Downloaded', value: 'downloaded' },
  { label: 'Not Downloaded', value: 'not-downloaded' },
]
const MAX_MORE_COUNT = 3

const labelOf = (choices: readonly Choice[], value: string | null) =>
  choices.find((choice) => choice.value === value)?.label

const sortDirectionChoices = (sortBy: string): Choice<SortDirection>[] =>
  sortBy === 'recent'
    ? [
        { label: 'Newest First', value: 'desc' },
        { label: 'Oldest First', value: 'asc' },
      ]
    : [
        { label: 'A to Z', value: 'asc' },
        { label: 'Z to A', value: 'desc' },
      ]

export const sortLabel = (sortBy: string): string => labelOf(SORT_CHOICES, sortBy) ?? 'Title'
export const sortDirectionLabel = (sortBy: string, direction: SortDirection): string =>
  labelOf(sortDirectionChoices(sortBy), direction) ?? ''
export const sortDirectionSymbol = (direction: SortDirection): string =>
  direction === 'asc' ? 'arrow.up' : 'arrow.down'
export const moreBadgeText = (more: number): string => (more > 0 ? `+${Math.min(more, MAX_MORE_COUNT)}` : '')

const activeFilterLabels = ({ sourceFilter, sources, ...values }: FilterValues): string[] =>
  [
    labelOf(FORMAT_CHOICES, values.formatFilter),
    labelOf(STATUS_CHOICES, values.statusFilter),
    labelOf(DEVICE_CHOICES, values.downloadFilter),
    sourceFilter === null ? undefined : (sources.find(({ uuid }) => uuid === sourceFilter)?.name ?? 'Source'),
  ].filter((label) => label !== undefined)

/** Returns the first active filter, and how many others there are. */
export function filterButtonLabel(values: FilterValues): { title: string; more: number } {
  const [title = 'All', ...others] = activeFilterLabels(values)
  return { title, more: others.length }
}

/** Returns the message of a list in which a search or a filter finds nothing. */
export const noMatchText = (query: string): string =>
  query.trim() ? `No books match “${query.trim()}”.` : 'No books match your filters.'
