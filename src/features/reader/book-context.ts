import { createContext, useContext, useMemo } from 'react'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { useCurrentlyPlayingBook } from '#app/features/player/use-currently-playing-book.ts'
import type { Locator } from '#app/lib/publication/locator.ts'

export type TextFormat = 'ebook' | 'readaloud'

export const VoduroBookContext = createContext<{
  book: EntryBook
  format: TextFormat
  audioBookUuid: string | null
  placeOnPage: () => Locator
} | null>(null)

/** Returns the book of the reader's sheets: the one in the reader, else the one in the player. */
export function useVoduroBook() {
  const reader = useContext(VoduroBookContext)
  const { bookUuid, format, book } = useCurrentlyPlayingBook()
  const playing = useMemo(
    () => ({
      bookUuid: bookUuid ?? null,
      format: format ?? null,
      book: book ?? undefined,
      audioBookUuid: null,
      placeOnPage: null,
    }),
    [bookUuid, format, book],
  )
  const reading = useMemo(() => reader && { bookUuid: reader.book.uuid, ...reader }, [reader])
  return reading ?? playing
}
