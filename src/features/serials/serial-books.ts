import type { BookRow } from '#app/database/books/book-query.ts'

type SerialFacts = Pick<BookRow, 'serverProvider' | 'isRoyalRoad' | 'podcast'>

export const isSerial = (book: SerialFacts): boolean =>
  book.serverProvider === 'patreon_manual' || Boolean(book.isRoyalRoad)
export const isSerialOrShow = (book: SerialFacts): boolean => isSerial(book) || Boolean(book.podcast)
export const isHiddenFreePatreon = (book: Pick<BookRow, 'hiddenFreePatreon'>): boolean =>
  Boolean(book.hiddenFreePatreon)
export const posterShapeOf = (book: SerialFacts): 'square' | 'cover' =>
  book.podcast || book.serverProvider === 'patreon_manual' ? 'square' : 'cover'
