import type { AbsItem } from '#app/services/audiobookshelf/records.ts'

export type ItemsLevel = { kind: 'items'; libraryId: string; sort?: string; desc?: boolean; filter?: string }
export type ValueGroup = 'narrators' | 'genres'

/** One view of the library browser, with its header title. */
export type Level = { title: string } & (
  | { kind: 'libraries' }
  | { kind: 'library' | 'series' | 'authors'; libraryId: string }
  | { kind: 'values'; libraryId: string; group: ValueGroup }
  | ItemsLevel
  | { kind: 'item'; item: AbsItem }
)

export const BY_TITLE = 'media.metadata.title'

export const libraryCategories = (libraryId: string): { icon: string; level: Level }[] => [
  {
    icon: 'clock',
    level: { kind: 'items', libraryId, title: 'Recently Added', sort: 'addedAt', desc: true },
  },
  { icon: 'books.vertical', level: { kind: 'items', libraryId, title: 'All Books', sort: BY_TITLE } },
  { icon: 'rectangle.stack', level: { kind: 'series', libraryId, title: 'Series' } },
  { icon: 'person.2', level: { kind: 'authors', libraryId, title: 'Authors' } },
  { icon: 'mic', level: { kind: 'values', libraryId, title: 'Narrators', group: 'narrators' } },
  { icon: 'tag', level: { kind: 'values', libraryId, title: 'Genres', group: 'genres' } },
]
