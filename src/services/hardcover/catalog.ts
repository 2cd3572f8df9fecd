import { compact, uniq } from 'es-toolkit/array'
import { finiteOrNull } from '#app/lib/json/finite-or-null.ts'
import { listOf, recordOf, textOrNull } from '#app/lib/json/loose-json.ts'
import { hardcoverQuery } from './client.ts'
import type { Identifiers } from './links.ts'

type HardcoverEdition = {
  id: number
  bookId: number
  asin: string | null
  isbn13: string | null
  readingFormatId: number | null
  title: string | null
}
export type EditionHits = { byAsin: HardcoverEdition[]; byIsbn: HardcoverEdition[] }
export type HardcoverBookSummary = {
  title: string
  imageUrl: string | null
  authors: string[]
  releaseYear: number | null
}
export type HardcoverCandidate = HardcoverBookSummary & {
  bookId: number
  slug: string | null
  subtitle: string | null
  hasAudiobook: boolean
  hasEbook: boolean
}

type EditionAnswer = {
  id: number
  book_id: number
  asin: string | null
  isbn_13: string | null
  reading_format_id: number | null
  book: { title: string | null } | null
}

async function findEditions(
  token: string,
  column: 'asin' | 'isbn_13',
  values: string[],
): Promise<HardcoverEdition[]> {
  if (!values.length) return []
  const { data } = await hardcoverQuery<{ editions?: EditionAnswer[] }>(
    token,
    `query($v: [String!]) { editions(where: { ${column}: { _in: $v } }) { id book_id asin isbn_13 reading_format_id book { id title } } }`,
    { v: uniq(values) },
  )
  return (data?.editions ?? []).map((edition) => ({
    id: edition.id,
    bookId: edition.book_id,
    asin: edition.asin,
    isbn13: edition.isbn_13,
    readingFormatId: edition.reading_format_id,
    title: edition.book?.title ?? null,
  }))
}

export async function findEditionsByIdentifiers(
  token: string,
  { asins, isbns }: Identifiers,
): Promise<EditionHits> {
  const [byAsin, byIsbn] = await Promise.all([
    findEditions(token, 'asin', asins),
    findEditions(token, 'isbn_13', isbns),
  ])
  return { byAsin, byIsbn }
}

/** The search index's documents are untyped JSON: hits without an id or a title are skipped. */
export const candidatesFromSearch = (results: unknown): HardcoverCandidate[] =>
  listOf(recordOf(results)['hits']).flatMap((hit) => {
    const document = recordOf(recordOf(hit)['document'])
    const bookId = finiteOrNull(document['id'])
    const title = textOrNull(document['title'])
    if (bookId === null || title === null) return []
    return {
      bookId,
      title,
      slug: textOrNull(document['slug']),
      subtitle: textOrNull(document['subtitle']),
      authors: listOf(document['author_names']).filter((name) => typeof name === 'string'),
      releaseYear: typeof document['release_year'] === 'number' ? document['release_year'] : null,
      imageUrl: textOrNull(recordOf(document['image'])['url']),
      hasAudiobook: document['has_audiobook'] === true,
      hasEbook: document['has_ebook'] === true,
    }
  })

export async function searchHardcoverBooks(token: string, text: string): Promise<HardcoverCandidate[]> {
  const { data } = await hardcoverQuery<{ search?: { results: unknown } | null }>(
    token,
    'query($q: String!) { search(query: $q, query_type: "Book", per_page: 8) { results } }',
    { q: text },
  )
  return candidatesFromSearch(data?.search?.results)
}

type BookAnswer = {
  title: string
  release_year: number | null
  image: { url: string | null } | null
  contributions?: { author: { name: string | null } | null }[]
}

export async function fetchBookSummary(token: string, id: number): Promise<HardcoverBookSummary | null> {
  const { data } = await hardcoverQuery<{ books_by_pk: BookAnswer | null }>(
    token,
    'query($id: Int!) { books_by_pk(id: $id) { title release_year image { url } contributions { author { name } } } }',
    { id },
  )
  const book = data?.books_by_pk
  if (!book) return null
  return {
    title: book.title,
    imageUrl: book.image?.url ?? null,
    authors: compact(book.contributions?.map(({ author }) => author?.name) ?? []),
    releaseYear: book.release_year,
  }
}
