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
const withoutSubtitle = (title: string) => title.split(/:| - /, 1)[0]!

/**
 * The one book of which a copy has the same id at its source, or else those whose names have all words of the title, best
 * first. Many sources number their books, so a number counts only if the title fits, too. If none does,
 * its author must: whoever shares a book may have edited its title.
 */
export function matchSharedBook<Book extends Candidate>(books: readonly Book[], shared: SharedBook): Book[] {
  const title = wordsOf(withoutSubtitle(shared.title))
  const author = wordsOf(shared.author ?? '')
  const scored = books.map((book) => {
    const tokens = fieldTokens([book.title, namesOf(book.authors), namesOf(book.series)].join(' '))
    return { book, byTitle: scoreField(tokens, title), byAuthor: scoreField(tokens, author) }
  })
  const named = scored
    .filter(({ byTitle }) => byTitle)
    .toSorted((a, b) => b.byTitle + b.byAuthor - a.byTitle - a.byAuthor)
    .map(({ book }) => book)
  const possible = named.length ? named : scored.flatMap(({ book, byAuthor }) => (byAuthor ? book : []))

  for (const column of ['serverBookUuid', 'opdsEntryId'] as const) {
    const id = shared[column]
    const same =
      id &&
      (/\D/.test(id) ? books : possible).find((book) =>
        [book, ...book.sources].some((copy) => copy[column] === id),
      )
    if (same) return [same]
  }
  return named
}
