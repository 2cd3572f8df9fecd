import { type InferResult, sql } from 'kysely'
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

/** A query for whole books, to which callers add conditions, an order or more columns. */
export function bookQuery({ light = false, donorFill = false, reader = '' }: BookQueryOptions = {}) {
  if (/[^A-Za-z]/.test(reader)) throw new Error(`bad reader ${reader}`)
  const fill = donorFill && linkingEnabled()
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
    .select([
      (fill ? filledText('subtitle') : sql.ref<string | null>('book.subtitle')).as('subtitle'),
      (fill ? filledText('publicationDate') : sql.ref<string | null>('book.publicationDate')).as(
        'publicationDate',
      ),
      (fill ? filledText('language') : sql.ref<string | null>('book.language')).as('language'),
      (fill ? filledRating() : sql.ref<number | null>('book.rating')).as('rating'),
      (fill && !light ? filledText('description') : unlessLight<string>(light, 'book.description')).as(
        'description',
      ),
      credits('aut', fill).as('authors'),
      credits('nrt', fill).as('narrators'),
      otherCredits().as('creators'),
      series(donorFill).as('series'),
      tags(fill).as('tags'),
      lists().as('lists'),
      status().as('status'),
      position().as('position'),
      entryPositionQuery().as('entryPosition'),
      ebook(light).as('ebook'),
      audiobook(light).as('audiobook'),
      readaloud(light).as('readaloud'),
      podcast().as('podcast'),
      sql<Bit>`${bookIsRoyalRoad()}`.as('isRoyalRoad'),
      sql<Bit>`${bookIsHiddenFreePatreon()}`.as('hiddenFreePatreon'),
      serialChapters().as('serialChapters'),
      narrationJob().as('narrationJob'),
    ])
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
