import type { BookFormat } from './schema.ts'

/** In the order in which they are listed. Each has a table of the same name. */
export const BOOK_FORMATS = ['ebook', 'audiobook', 'readaloud'] as const satisfies readonly BookFormat[]
