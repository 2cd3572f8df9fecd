import type { BookMetadataUpdate } from '#app/database/books/metadata.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import {
  BAD_YEAR_OR_DATE,
  changeTest,
  checkedAsin,
  checkedDate,
  checkedIsbn,
  type FormatIdentifierRow,
  makeDraft,
  type MetadataDraft,
  namedSeries,
  requireTitle,
  splitNames,
  trimmedOrNull,
  YEAR_OR_DATE,
} from './draft.ts'

const joinNames = (items: readonly { name: string }[]) => items.map(({ name }) => name).join(', ')

export const draftFromLocalBook = (book: EntryBook): MetadataDraft =>
  makeDraft({
    title: book.title,
    subtitle: book.subtitle ?? '',
    authors: joinNames(book.authors),
    narrators: joinNames(book.narrators),
    series: book.series.map(({ name, position }) => ({ name, position })),
    description: book.description ?? '',
    language: book.language ?? '',
    publicationDate: book.publicationDate ?? '',
    tags: joinNames(book.tags),
    identifiers: { 'isbn-13': book.isbn13 ?? '', asin: book.asin ?? '' },
  })

const listsOf = (
  draft: MetadataDraft,
  wanted: (field: 'authors' | 'narrators' | 'series' | 'tags') => boolean,
): Omit<BookMetadataUpdate, 'columns'> => ({
  ...(wanted('authors') && { authors: splitNames(draft.authors) }),
  ...(wanted('narrators') && { narrators: splitNames(draft.narrators) }),
  ...(wanted('series') && { series: namedSeries(draft.series) }),
  ...(wanted('tags') && { tags: splitNames(draft.tags) }),
})

/** What must be written to turn `original` into `draft`. Throws an `InvalidDraftError`. */
export function buildLocalUpdate(original: MetadataDraft, draft: MetadataDraft): BookMetadataUpdate {
  const changed = changeTest(original, draft)
  const columns: BookMetadataUpdate['columns'] = {}
  if (changed('title')) columns.title = requireTitle(draft.title)
  for (const field of ['subtitle', 'description', 'language'] as const)
    if (changed(field)) columns[field] = trimmedOrNull(draft[field])
  if (changed('publicationDate'))
    columns.publicationDate = checkedDate(draft.publicationDate, YEAR_OR_DATE, BAD_YEAR_OR_DATE)
  if (changed('isbn-13'))
    columns.isbn13 = checkedIsbn(draft.identifiers['isbn-13'], 'That ISBN is not valid.')
  if (changed('asin')) columns.asin = checkedAsin(draft.identifiers.asin)
  return { columns, ...listsOf(draft, changed) }
}

/**
 * The values that an undo brings back. They aren't checked: what a server sent (a date with a time, say) need not
 * be something that the form would accept.
 */
export function buildUndoUpdate(
  original: MetadataDraft,
  update: BookMetadataUpdate,
  row?: FormatIdentifierRow,
): BookMetadataUpdate {
  const before = {
    title: original.title,
    subtitle: original.subtitle || null,
    description: original.description || null,
    language: original.language || null,
    publicationDate: original.publicationDate || null,
    isbn13: (row?.isbn13 ?? original.identifiers['isbn-13']) || null,
    asin: (row?.asin ?? original.identifiers.asin) || null,
  }
  const columns = Object.fromEntries(Object.entries(before).filter(([column]) => column in update.columns))
  return { columns, ...listsOf(original, (field) => update[field] !== undefined) }
}

export const localUpdateIsEmpty = ({ columns, ...lists }: BookMetadataUpdate): boolean =>
  Object.keys(columns).length === 0 && Object.values(lists).every((list) => list === undefined)

export function buildFormatIdentifiersUpdate(
  original: FormatIdentifierRow,
  { label, isbn13, asin }: FormatIdentifierRow,
): { isbn13?: string | null; asin?: string | null } {
  const subject = label ? `The ${label}` : 'The'
  return {
    ...(isbn13 !== original.isbn13 && { isbn13: checkedIsbn(isbn13, `${subject} ISBN is not valid.`) }),
    ...(asin !== original.asin && { asin: checkedAsin(asin, `${subject} ASIN is not valid.`) }),
  }
}

export const identifierRowOf = (draft: MetadataDraft, bookUuid: string): FormatIdentifierRow | undefined =>
  draft.formatIdentifiers?.find((row) => row.bookUuid === bookUuid)

/** The shared changes together with those to one copy's own identifiers. */
export function buildCopyUpdate(
  original: MetadataDraft,
  draft: MetadataDraft,
  bookUuid: string,
): BookMetadataUpdate {
  const shared = buildLocalUpdate(original, draft)
  const before = identifierRowOf(original, bookUuid)
  const after = identifierRowOf(draft, bookUuid)
  const identifiers = before && after && buildFormatIdentifiersUpdate(before, after)
  return { ...shared, columns: { ...shared.columns, ...identifiers } }
}
