import type { BookFormat, ServerProvider } from '#app/database/schema.ts'
import type { SourceShelves } from '#app/database/shelves/source-shelves.ts'

export type SourceSection =
  | 'continue'
  | 'upNext'
  | 'recent'
  | 'finished'
  | 'feeds'
  | 'series'
  | 'authors'
  | 'narrators'
  | 'genres'
export type SourceAction = {
  key: 'all' | 'browse' | 'requests'
  title: string
  subtitle: string
  icon: string
  /** Relative to the tab. "{uuid}" is replaced by the source's uuid. */
  path: string
  /** The row doesn't show the number of books. */
  uncounted?: boolean
}
export type SourceLayout = {
  tagline: string
  continueLabel: string
  recentLabel: string
  feedsLabel: string
  sections: readonly SourceSection[]
  actions: readonly SourceAction[]
}

const all: SourceAction = {
  key: 'all',
  title: 'All Books',
  subtitle: 'Search, sort and filter every book',
  icon: 'square.grid.2x2',
  path: 'server-books/{uuid}',
}
const standard: Omit<SourceLayout, 'tagline'> = {
  continueLabel: 'Keep Reading',
  recentLabel: 'Recently Added',
  feedsLabel: 'Podcasts',
  sections: ['continue', 'recent', 'series', 'authors', 'genres', 'finished'],
  actions: [all],
}
const LAYOUTS: Record<ServerProvider | 'local', SourceLayout> = {
  audiobookshelf_manual: {
    ...standard,
    tagline: 'Audiobooks and podcasts from your Audiobookshelf',
    continueLabel: 'Continue Listening',
    sections: [
      'continue',
      'upNext',
      'series',
      'recent',
      'authors',
      'narrators',
      'genres',
      'feeds',
      'finished',
    ],
    actions: [
      {
        key: 'browse',
        title: 'Browse Audiobookshelf',
        subtitle: 'Libraries, series, collections and authors',
        icon: 'headphones',
        path: 'abs-library/{uuid}',
      },
      all,
    ],
  },
  plex_manual: {
    ...standard,
    tagline: 'Audiobooks from your Plex',
    continueLabel: 'On Deck',
    sections: ['continue', 'genres', 'recent', 'authors', 'series', 'narrators', 'feeds', 'finished'],
    actions: [
      {
        key: 'browse',
        title: 'Browse Plex',
        subtitle: 'Every library on your Plex server',
        icon: 'play.rectangle',
        path: 'plex-library/{uuid}',
      },
      all,
    ],
  },
  storyteller_manual: { ...standard, tagline: 'Ebooks, audiobooks and readalouds from Storyteller' },
  lectern_cloud: { ...standard, tagline: 'Your books, on every device you sign in to' },
  bookorbit_manual: {
    ...standard,
    tagline: 'Your BookOrbit library and shelves',
    continueLabel: 'Reading',
    actions: [
      all,
      {
        key: 'requests',
        title: 'Book Requests',
        subtitle: "Your requests and what's on the way",
        icon: 'tray.fill',
        path: 'bookorbit-requests/{uuid}',
      },
    ],
  },
  opds_manual: {
    ...standard,
    tagline: 'Books of this catalog',
    sections: ['continue', 'genres', 'recent', 'authors', 'series', 'finished'],
    actions: [
      {
        key: 'browse',
        title: 'Browse Catalog',
        subtitle: 'Search and get books from this catalog',
        icon: 'books.vertical',
        path: 'opds-catalog/{uuid}',
      },
      // The total includes books that are only indexed
      { ...all, title: 'Downloaded Books', subtitle: 'Books you got from this catalog', uncounted: true },
    ],
  },
  patreon_manual: {
    ...standard,
    tagline: 'Posts from creators you support',
    feedsLabel: 'Creators',
    sections: ['feeds', 'continue', 'recent', 'finished'],
    actions: [
      all,
      {
        key: 'browse',
        title: 'All Posts',
        subtitle: 'Every post, with its files',
        icon: 'heart',
        path: 'patreon-catalog/{uuid}',
      },
    ],
  },
  local: {
    ...standard,
    tagline: "Books you imported. They stay here and aren't on any server.",
    recentLabel: 'Recently Imported',
    sections: ['continue', 'recent', 'series', 'authors', 'finished'],
    actions: [{ ...all, path: 'local-library' }],
  },
}

export const sourceHomeLayout = (key: ServerProvider | 'local'): SourceLayout => LAYOUTS[key]
export const sourceActionPath = ({ path }: SourceAction, uuid: string): string => path.replace('{uuid}', uuid)

export const sourceSummaryLine = ({
  total,
  reading,
  downloaded,
}: Omit<SourceShelves['counts'], 'finished'>): string =>
  [
    `${total.toLocaleString()} ${total === 1 ? 'book' : 'books'}`,
    reading > 0 && `${reading.toLocaleString()} in progress`,
    downloaded > 0 && `${downloaded.toLocaleString()} downloaded`,
  ]
    .filter(Boolean)
    .join(' · ')

const STORAGE_LABELS: readonly [BookFormat, string][] = [
  ['audiobook', 'Audiobooks'],
  ['readaloud', 'Readalouds'],
  ['ebook', 'Ebooks'],
]

/** Returns the formats that use storage, largest first. */
export function sourceStorageParts(storage: SourceShelves['storage']) {
  const total = storage.ebook + storage.audiobook + storage.readaloud
  const parts = STORAGE_LABELS.filter(([key]) => storage[key] > 0)
    .map(([key, label]) => ({ key, label, bytes: storage[key], share: storage[key] / total }))
    .toSorted((a, b) => b.bytes - a.bytes)
  return { total, parts }
}

/** Returns the initials of the first and the last word. Characters outside the BMP aren't cut. */
export function initials(name: string): string {
  const [first = '', ...others] = (name.match(/\S+/g) ?? []).map(([letter]) => letter)
  return (first + (others.at(-1) ?? '')).toUpperCase()
}
