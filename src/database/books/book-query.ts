import { memoize } from 'es-toolkit/function'
import { type InferResult, sql } from 'kysely'
import { asText } from '#app/database/as-text.ts'
import { filledRating, filledText } from '#app/database/entries/copies.ts'
import { db } from '#app/database/handles.ts'
import { linkingEnabled } from '#app/database/links/linking-mode.ts'
import { entryPositionQuery } from '#app/database/positions/entry-positions.ts'
import type { Bit } from '#app/database/schema.ts'
import {
  audiobook,
  credits,
  ebook,
  lists,
  narrationJob,
  otherCredits,
  podcast,
  position,
  readaloud,
  series,
  status,
  tags,
  unlessLight,
} from './book-details.ts'
import { bookIsHiddenFreePatreon, bookIsRoyalRoad, serialChapters } from './serials.ts'
import { decodeHtmlEntities } from './text.ts'

export type BookQueryOptions = {
  /** For lists: without description and manifests. */
  light?: boolean
  /** Takes from linked copies what the book itself lacks. */
  donorFill?: boolean
  /** The name of the caller, for the statistics of statements. */
  reader?: string
}

type ValueOptions = { light: boolean; donorFill: boolean; linking: boolean }
/** What a book's query computes for each row, built once: their texts are long, and the rest of the query is short. */
const bookValues = memoize(
  ({ light, donorFill, linking }: ValueOptions) => {
    const fill = donorFill && linking
    const text = (column: 'subtitle' | 'publicationDate' | 'language') =>
      asText(fill ? filledText(column) : sql.ref<string | null>(`book.${column}`)).as(column)
    return [
      text('subtitle'),
      text('publicationDate'),
      text('language'),
      asText(fill ? filledRating() : sql.ref<number | null>('book.rating')).as('rating'),
      asText(fill && !light ? filledText('description') : unlessLight<string>(light, 'book.description')).as(
        'description',
      ),
      asText(credits('aut', fill)).as('authors'),
      asText(credits('nrt', fill)).as('narrators'),
      asText(otherCredits()).as('creators'),
      asText(series(donorFill)).as('series'),
      asText(tags(fill)).as('tags'),
      asText(lists()).as('lists'),
      asText(status()).as('status'),
      asText(position()).as('position'),
      asText(entryPositionQuery()).as('entryPosition'),
      asText(ebook(light)).as('ebook'),
      asText(audiobook(light)).as('audiobook'),
      asText(readaloud(light)).as('readaloud'),
      asText(podcast()).as('podcast'),
      asText(sql<Bit>`${bookIsRoyalRoad()}`).as('isRoyalRoad'),
      asText(sql<Bit>`${bookIsHiddenFreePatreon()}`).as('hiddenFreePatreon'),
      asText(serialChapters()).as('serialChapters'),
      asText(narrationJob()).as('narrationJob'),
    ] as const
  },
  { getCacheKey: (options) => Object.values(options).join() },
)

/** A query for whole books, to which callers add conditions, an order or more columns. */
export function bookQuery({ light = false, donorFill = false, reader = '' }: BookQueryOptions = {}) {
  if (/[^A-Za-z]/.test(reader)) throw new Error(`bad reader ${reader}`)
  const query = db
    .selectFrom('book')
    .leftJoin('server', 'server.uuid', 'book.serverUuid')
    .leftJoin('ebook', 'ebook.bookUuid', 'book.uuid')
    .leftJoin('audiobook', 'audiobook.bookUuid', 'book.uuid')
    .leftJoin('readaloud', 'readaloud.bookUuid', 'book.uuid')
    .leftJoin('podcast', 'podcast.bookUuid', 'book.uuid')
    .leftJoin('narrationJob', 'narrationJob.bookUuid', 'book.uuid')
    .leftJoin('position', 'position.bookUuid', 'book.uuid')
    // The statistics recognise these statements by their first column
    .select([
      'server.baseUrl as serverBaseUrl',
      'book.alignedAt',
      'book.alignedByStorytellerVersion',
      'book.alignedWith',
      'book.createdAt',
      'book.id',
      'book.suffix',
      'book.title',
      'book.serverBookUuid',
      'book.serverUuid',
      'book.opdsEntryId',
      'book.ebookCoverUrl',
      'book.audiobookCoverUrl',
      'book.ebookCoverLocalPath',
      'book.audiobookCoverLocalPath',
      'server.provider as serverProvider',
      'book.serverUpdatedAt',
      'book.removedFromServerAt',
      'book.removedFromServerName',
      'book.isbn13',
      'book.asin',
      'book.uuid',
    ])
    .select(bookValues({ light, donorFill, linking: linkingEnabled() }))
  return reader ? query.modifyEnd(sql.raw(`/* reader:${reader} */`)) : query
}

/** A book with everything that belongs to it. */
export type BookRow = InferResult<ReturnType<typeof bookQuery>>[number]

/** Always the same array, so that a screen without books isn't drawn again. */
export const EMPTY_BOOKS: readonly never[] = []

/** Decodes a title. Some sources send titles with "&amp;" and the like, which are stored unchanged. */
export function withDecodedTitle<Row extends { title: string }>(row: Row): Row {
  const title = decodeHtmlEntities(row.title)
  return title === row.title ? row : { ...row, title }
}

export async function getBookRow(uuid: string): Promise<BookRow | null> {
  const row = await bookQuery({ reader: 'getBookRow' }).where('book.uuid', '=', uuid).executeTakeFirst()
  return row ? withDecodedTitle(row) : null
}
