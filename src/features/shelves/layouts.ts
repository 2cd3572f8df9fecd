import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { entryFormats, type EntryFormats } from '#app/features/covers/entry-formats.ts'
import { posterShapeOf } from '#app/features/serials/serial-kinds.ts'

export const HOME_LAYOUTS = ['poster-wall', 'spines', 'center-stage'] as const
export type HomeLayout = (typeof HOME_LAYOUTS)[number]
export const HOME_LAYOUT_LABELS: Record<HomeLayout, string> = {
  'poster-wall': 'Posters',
  spines: 'Bookshelf',
  'center-stage': 'Center Stage',
}
export const homeLayoutOf = (value: unknown): HomeLayout =>
  HOME_LAYOUTS.find((layout) => layout === value) ?? 'poster-wall'

/** Decides the shape: one tall cover, one square cover, or both overlapped. */
export type HomeBookKind = 'ebook' | 'audio' | 'readaloud'

export function homeBookKindOf(
  formats: Pick<EntryFormats, 'hasReadaloud' | 'hasBothCovers' | 'hasAudio' | 'hasEbook'> & {
    squarePoster?: boolean
  },
): HomeBookKind {
  if (formats.hasReadaloud || formats.hasBothCovers) return 'readaloud'
  return formats.squarePoster || (formats.hasAudio && !formats.hasEbook) ? 'audio' : 'ebook'
}

export const homeBookKindForBook = (book: EntryBook): HomeBookKind =>
  homeBookKindOf({ ...entryFormats(book), squarePoster: posterShapeOf(book) === 'square' })

export const shelfBoxOf = (kinds: readonly HomeBookKind[]): 'square' | 'tall' =>
  kinds.length && kinds.every((kind) => kind === 'audio') ? 'square' : 'tall'
