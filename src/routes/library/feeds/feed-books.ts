import { foldText } from '#app/lib/text/comparable-text.ts'

export type FeedKind = 'serials' | 'podcasts'

export const FEED_SORT_OPTIONS = [
  { label: 'Recent', value: 'recent' },
  { label: 'Title', value: 'title' },
] as const
export const SERIAL_FILTER_OPTIONS = [
  { label: 'All', value: 'all' },
  { label: 'Patreon', value: 'patreon' },
  { label: 'Royal Road', value: 'royalroad' },
] as const
export const PODCAST_FILTER_OPTIONS = [
  { label: 'All', value: 'all' },
  { label: 'Unplayed', value: 'unplayed' },
] as const

export type FeedSort = (typeof FEED_SORT_OPTIONS)[number]['value']
export type FeedFilter = (typeof SERIAL_FILTER_OPTIONS | typeof PODCAST_FILTER_OPTIONS)[number]['value']
type FeedBook = {
  title: string
  authors: readonly { name: string }[]
  serverProvider: string | null
  podcast: { unplayedCount: number } | null
}

const filters: Record<FeedFilter, (book: FeedBook) => boolean> = {
  all: () => true,
  patreon: ({ serverProvider }) => serverProvider === 'patreon_manual',
  royalroad: ({ serverProvider }) => serverProvider !== 'patreon_manual',
  unplayed: ({ podcast }) => (podcast?.unplayedCount ?? 0) > 0,
}
const titles = new Intl.Collator(undefined, { sensitivity: 'base' })

/** The books must be sorted by "recent". */
export function feedPageBooks<Book extends FeedBook>(
  books: readonly Book[],
  { sort, filter, search }: { sort: FeedSort; filter: FeedFilter; search: string },
): Book[] {
  const query = foldText(search.trim())
  const found = books
    .filter(filters[filter])
    .filter(({ title, authors }) =>
      foldText([title, ...authors.map(({ name }) => name)].join(' ')).includes(query),
    )
  return sort === 'title' ? found.toSorted((a, b) => titles.compare(a.title, b.title)) : found
}

export function feedEmptyTexts(
  kind: FeedKind,
  {
    search,
    isFiltered,
    hidesFreeCreators,
  }: { search: string; isFiltered: boolean; hidesFreeCreators: boolean },
) {
  const noun = kind === 'serials' ? 'serials' : 'shows'
  if (search) return { title: `No matching ${noun}.`, description: `Nothing matches “${search}”.` }
  if (isFiltered) return { title: `No matching ${noun}.`, description: 'Choose All to see the others.' }
  const serials = hidesFreeCreators
    ? 'Follow a Royal Road story, or support a Patreon creator. Creators you follow for free are hidden while Paid Patreon Only is on.'
    : 'Follow a Patreon creator or a Royal Road story.'
  return {
    title: `No ${noun} yet.`,
    description:
      kind === 'serials'
        ? serials
        : 'Shows come from Audiobookshelf. Add a server in Settings → Servers & Sources.',
  }
}
