import type { BookRow } from '#app/database/books/book-query.ts'
import { fieldTokens, namesOf, scoreField } from './relevance.ts'

/** The data about a book in a shared link. */
export type SharedBook = {
  title: string
  author: string | null
  serverBookUuid: string | null
  opdsEntryId: string | null
}
type Ids = Pick<BookRow, 'serverBookUuid' | 'opdsEntryId'>
type Candidate = Pick<BookRow, 'title' | 'authors' | 'series'> & Ids & { sources: readonly Ids[] }

const stopWords = new Set(['a', 'an', 'and', 'the', 'of', 'or', 'to', 'in'])
const wordsOf = (text: string) => fieldTokens(text).filter((word) => !stopWords.has(word))

/**
 * The one book of which a copy has the same id at its source, or else those whose names have all words of the title, best
 * first. Many sources number their books, so a number counts only for those with just this title, else for those with its
 * words. If there are none, the author must fit: whoever shares a book may have edited its title.
 */
export function matchSharedBook<Book extends Candidate>(books: readonly Book[], shared: SharedBook): Book[] {
  // Brackets without a number name no volume, as in "(Unabridged)"
  const [mainTitle] = shared.title.split(/:| - | [([][^()[\]\d]*[)\]]$/, 1)
  const title = wordsOf(mainTitle!)
  const author = wordsOf(shared.author ?? '')
  const scored = books.map((book) => {
    const tokens = fieldTokens([book.title, namesOf(book.authors), namesOf(book.series)].join(' '))
    return { book, byTitle: scoreField(tokens, title), byAuthor: scoreField(tokens, author) }
  })
  const named = scored
    .filter(({ byTitle }) => byTitle)
    .toSorted((a, b) => b.byTitle + b.byAuthor - a.byTitle - a.byAuthor)
    .map(({ book }) => book)
  const titled = named.filter((book) => wordsOf(book.title).join(' ') === wordsOf(shared.title).join(' '))
  const ofAuthor = scored.flatMap(({ book, byAuthor }) => (byAuthor ? book : []))
  const possible = [titled, named].find((found) => found.length) ?? ofAuthor

  for (const column of ['serverBookUuid', 'opdsEntryId'] as const) {
    const id = shared[column]
    if (!id) continue
    const hasId = (book: Book) => [book, ...book.sources].some((copy) => copy[column] === id)
    const same = (/\D/.test(id) ? books : possible).find(hasId)
    if (same) return [same]
  }
  return named
}
