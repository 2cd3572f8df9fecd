import { type RawBuilder, type SqlBool, sql } from 'kysely'
import { linkingEnabled } from '../linking-mode.ts'
import { listed } from '../value-list.ts'
import { creditedPeople, inSeries, taggedWith } from './book-details.ts'
import { withDecodedTitle } from './book-query.ts'
import { hasMemberIn } from './entry-members.ts'
import { libraryBooks } from './library-entries.ts'
import { hasOwnFormat, type LibraryFilter, libraryFilteredQuery } from './library-filter.ts'
import { getLibraryBookIndex, type LibraryIndexRow } from './library-index.ts'
import { normalizeSearchTerms, normalizeToken, punctuation, scoreWords } from './relevance.ts'
import { letterForName } from './text.ts'

/** No more are looked through: whoever means one of so many types on. */
const candidatesAtMost = 500

/** Punctuation can be written in any way, and SQLite takes only A to Z for the same in capitals. */
function patternsOf(term: string): string[] {
  const word = term.toLocaleLowerCase().replace(punctuation, '%')
  const capital = word.charAt(0).toLocaleUpperCase() + word.slice(1)
  const spellings = /[^ -~]/.test(word) ? [word, capital, word.toLocaleUpperCase()] : [word]
  return spellings.map((spelling) => `%${spelling}%`)
}
/** Whether the word stands in the title of the query's `book`, or in a name that it can be found by. */
function hasWord(term: string): RawBuilder<SqlBool> {
  const isLike = (text: RawBuilder<unknown>) =>
    sql`(${sql.join(
      patternsOf(term).map((pattern) => sql`${text} like ${pattern}`),
      sql` or `,
    )})`
  const isNamed = isLike(sql`name`)
  return sql`(${isLike(sql`book.title`)}
    or book.uuid in (select book_uuid from book_to_creator
      where role = 'aut' and creator_uuid in (select uuid from creator where ${isNamed}))
    or book.uuid in (select book_uuid from book_to_series where series_uuid in (select uuid from series where ${isNamed}))
    or book.uuid in (select book_uuid from book_to_tag where tag_uuid in (select uuid from tag where ${isNamed})))`
}

/** Those among the matching books, or their copies, that have every word somewhere. */
async function findCandidates(terms: readonly string[], filter: LibraryFilter): Promise<string[]> {
  const named = sql`(select uuid from book where ${sql.join(terms.map(hasWord), sql` and `)})`
  const books = libraryFilteredQuery(filter).select('book.uuid').limit(candidatesAtMost)
  const found =
    filter.collapse === 'rows'
      ? books.where(sql<SqlBool>`book.uuid in ${named}`).where(hasOwnFormat(filter.formats))
      : books.where(hasMemberIn(named))
  return (await found.execute()).map(({ uuid }) => uuid)
}

const names = (rows: RawBuilder<unknown>) =>
  sql<string>`(select ifnull(group_concat(name, ' '), '') from ${rows})`
/** What they can be found by, each copy of an entry by itself unless every row is an entry. */
function readWords(bookUuids: readonly string[], everyRow: boolean) {
  const linked = linkingEnabled()
  const books = libraryBooks()
    .select([
      'book.uuid',
      'book.title',
      names(creditedPeople('aut', linked)).as('authors'),
      names(inSeries(true)).as('series'),
      names(taggedWith(linked)).as('tags'),
    ])
    .orderBy(sql`book.title collate nocase`)
  if (everyRow || !linked)
    return books.select('book.uuid as entryUuid').where('book.uuid', 'in', listed(bookUuids)).execute()
  return books
    .innerJoin('bookEntryMember', 'bookEntryMember.memberUuid', 'book.uuid')
    .select('bookEntryMember.bookUuid as entryUuid')
    .where('bookEntryMember.bookUuid', 'in', listed(bookUuids))
    .execute()
}

/** The matching entries of which some copy has all words in one field, best first. */
export async function searchLibraryBookIndex(
  terms: readonly string[],
  filter: LibraryFilter = {},
): Promise<LibraryIndexRow[]> {
  const words = normalizeSearchTerms(terms)
  if (!words.length) return getLibraryBookIndex(filter)
  const found = await findCandidates(
    terms.filter((term) => normalizeToken(term).trim()),
    filter,
  )
  if (!found.length) return []

  const entries = new Map<string, { uuid: string; letter: string; score: number }>()
  const copies = await readWords(found, filter.collapse === 'rows')
  for (const copy of copies.map(withDecodedTitle)) {
    const entry = entries.get(copy.entryUuid) ?? { uuid: copy.entryUuid, letter: '#', score: 0 }
    entry.score = Math.max(entry.score, scoreWords(copy, words))
    if (copy.uuid === entry.uuid) entry.letter = letterForName(copy.title)
    entries.set(entry.uuid, entry)
  }
  return [...entries.values()]
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score)
    .map(({ uuid, letter }) => ({ uuid, letter }))
}
