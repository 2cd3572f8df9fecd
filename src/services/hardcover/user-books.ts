import { mapKeys } from 'es-toolkit/object'
import { snakeCase } from 'es-toolkit/string'
import { HardcoverError, hardcoverQuery } from './client.ts'

/* A "user book" is the user's entry for one book; a "read" is one reading of it. */

export type UserBookFields = {
  statusId?: number
  editionId?: number
  /** Null clears it. */
  rating?: number | null
  privateNotes?: string
  reviewMarkdown?: string
  reviewHasSpoilers?: boolean
  firstStartedReadingDate?: string
  lastReadDate?: string
}
export type UserBookReadFields = {
  progressPages?: number
  progressSeconds?: number
  editionId?: number
  startedAt?: string
}
export type HardcoverUserBookRead = {
  id: number
  progressPages: number | null
  progressSeconds: number | null
  editionId: number | null
  finishedAt: string | null
}
export type UserBookRevertFacts = {
  statusId: number | null
  rating: number | null
  hasReview: boolean
  hasPrivateNotes: boolean
  finishedReads: number
}
export type ProgressBasis = { pages: number | null; audioSeconds: number | null }

const PUBLIC_PRIVACY_ID = 1
const toWire = (fields: Record<string, unknown>) => mapKeys(fields, (_, name) => snakeCase(name))

type Me<Entry = never> = { me?: { account_privacy_setting_id?: number | null; user_books?: Entry[] }[] }

/**
 * Returns the entry for the book, else the one with the given id: it moves along when two books are merged. `isGone` is
 * set when Hardcover has no such book any more.
 */
export async function findUserBook(token: string, bookId: number, entryId: number | null) {
  const { data, rateLimit } = await hardcoverQuery<
    Me<EntryAnswer & { id: number; book_id: number; edition_id: number | null }> & {
      books_by_pk?: object | null
    }
  >(
    token,
    'query($book: Int!, $id: Int!) { me { id account_privacy_setting_id user_books(where: { _or: [{ book_id: { _eq: $book } }, { id: { _eq: $id } }] }, limit: 2) { id book_id edition_id status_id privacy_setting_id rating review_raw private_notes } } books_by_pk(id: $book) { id } }',
    { book: bookId, id: entryId ?? 0 },
  )
  const me = data?.me?.[0]
  const entries = me?.user_books ?? []
  const entry = entries.find((each) => each.book_id === bookId) ?? entries[0]
  return {
    entry: entry
      ? {
          id: entry.id,
          bookId: entry.book_id,
          editionId: entry.edition_id,
          statusId: entry.status_id,
          review: entry.review_raw,
          note: entry.private_notes,
        }
      : null,
    isGone: !entry && data?.books_by_pk === null,
    defaultPrivacyId: me?.account_privacy_setting_id ?? PUBLIC_PRIVACY_ID,
    rateLimit,
  }
}

export async function fetchAccountPrivacy(token: string): Promise<number | null> {
  const { data } = await hardcoverQuery<Me>(token, 'query { me { account_privacy_setting_id } }')
  return data?.me?.[0]?.account_privacy_setting_id ?? null
}

type MutationAnswer = Record<string, { id?: number | null; error?: string | null } | null>

/** Hardcover reports a refused change inside a successful answer. */
async function save(token: string, operation: string, mutation: string, variables: Record<string, unknown>) {
  const { data, rateLimit } = await hardcoverQuery<MutationAnswer>(token, mutation, variables)
  const [answer] = Object.values(data ?? {})
  if (answer?.error || typeof answer?.id !== 'number')
    throw new HardcoverError(`Hardcover ${operation}: ${answer?.error || 'no id returned'}`, 200, {
      rateLimit,
    })
  return { id: answer.id, rateLimit }
}

export const insertUserBook = (
  token: string,
  entry: UserBookFields & { bookId: number; privacySettingId: number },
) =>
  save(
    token,
    'insert',
    'mutation($object: UserBookCreateInput!) { insert_user_book(object: $object) { id error } }',
    { object: toWire(entry) },
  )

export const updateUserBook = (token: string, id: number, fields: UserBookFields) =>
  save(
    token,
    'update',
    'mutation($id: Int!, $object: UserBookUpdateInput!) { update_user_book(id: $id, object: $object) { id error } }',
    { id, object: toWire(fields) },
  )

export const insertUserBookRead = (token: string, entryId: number, fields: UserBookReadFields) =>
  save(
    token,
    'insert read',
    'mutation($id: Int!, $read: DatesReadInput!) { insert_user_book_read(user_book_id: $id, user_book_read: $read) { id error } }',
    { id: entryId, read: toWire(fields) },
  )

export const updateUserBookRead = (token: string, id: number, fields: UserBookReadFields) =>
  save(
    token,
    'update read',
    'mutation($id: Int!, $object: DatesReadInput!) { update_user_book_read(id: $id, object: $object) { id error } }',
    { id, object: toWire(fields) },
  )

export async function deleteUserBook(token: string, id: number): Promise<void> {
  const { data } = await hardcoverQuery<MutationAnswer>(
    token,
    'mutation($id: Int!) { delete_user_book(id: $id) { id error } }',
    { id },
  )
  const error = data?.['delete_user_book']?.error
  if (error) throw new HardcoverError(`Hardcover delete: ${error}`, 200)
}

type EntryAnswer = {
  status_id: number | null
  rating: number | null
  review_raw: string | null
  private_notes: string | null
  user_book_reads?: unknown[]
}

/** Returns null when the entry doesn't exist any more. */
export async function userBookRevertFacts(token: string, id: number): Promise<UserBookRevertFacts | null> {
  const { data } = await hardcoverQuery<Me<EntryAnswer>>(
    token,
    'query($id: Int!) { me { user_books(where: { id: { _eq: $id } }, limit: 1) { id status_id rating review_raw private_notes user_book_reads(where: { finished_at: { _is_null: false } }) { id } } } }',
    { id },
  )
  const entry = data?.me?.[0]?.user_books?.[0]
  if (!entry) return null
  return {
    statusId: entry.status_id,
    rating: entry.rating ?? null,
    hasReview: !!entry.review_raw?.trim(),
    hasPrivateNotes: !!entry.private_notes?.trim(),
    finishedReads: entry.user_book_reads?.length ?? 0,
  }
}

type ReadAnswer = {
  id: number
  progress_pages: number | null
  progress_seconds: number | null
  edition_id: number | null
  finished_at: string | null
}

/** Returns the newest unfinished reading, else the newest. */
export async function latestUserBookRead(token: string, entryId: number) {
  const { data, rateLimit } = await hardcoverQuery<{ user_book_reads?: ReadAnswer[] }>(
    token,
    'query($id: Int!) { user_book_reads( where: { user_book_id: { _eq: $id } } order_by: { id: desc } limit: 10 ) { id progress_pages progress_seconds edition_id started_at finished_at } }',
    { id: entryId },
  )
  const reads = (data?.user_book_reads ?? []).map((read): HardcoverUserBookRead => ({
    id: read.id,
    progressPages: read.progress_pages,
    progressSeconds: read.progress_seconds,
    editionId: read.edition_id,
    finishedAt: read.finished_at,
  }))
  return { read: reads.find(({ finishedAt }) => !finishedAt) ?? reads[0] ?? null, rateLimit }
}

type Measures = { pages?: number | null; audio_seconds?: number | null }

/** Returns the edition's length, or the book's when the edition has none. */
export async function progressBasis(token: string, bookId: number, editionId?: number) {
  if (editionId !== undefined) {
    const { data, rateLimit } = await hardcoverQuery<{ editions_by_pk: Measures | null }>(
      token,
      'query($id: Int!) { editions_by_pk(id: $id) { pages audio_seconds } }',
      { id: editionId },
    )
    const { pages = null, audio_seconds: audioSeconds = null } = data?.editions_by_pk ?? {}
    if (pages !== null || audioSeconds !== null) return { pages, audioSeconds, rateLimit }
  }
  const { data, rateLimit } = await hardcoverQuery<{
    books_by_pk: (Measures & { default_audio_edition?: Measures | null }) | null
  }>(token, 'query($id: Int!) { books_by_pk(id: $id) { pages default_audio_edition { audio_seconds } } }', {
    id: bookId,
  })
  const book = data?.books_by_pk
  return {
    pages: book?.pages ?? null,
    audioSeconds: book?.default_audio_edition?.audio_seconds ?? null,
    rateLimit,
  }
}
