import { type RawBuilder, sql } from 'kysely'
import type { BookFormat } from './schema.ts'

/** In the order in which they are listed. Each has a table of the same name. */
export const BOOK_FORMATS = ['ebook', 'audiobook', 'readaloud'] as const satisfies readonly BookFormat[]

/** Joins the rows that the same select finds in the three tables. */
export const fromEveryFormat = (select: (format: BookFormat) => RawBuilder<unknown>): RawBuilder<unknown> =>
  sql.join(BOOK_FORMATS.map(select), sql` union all `)

/** Tells in a query whether its `book` has the format. */
export const hasFormatRow = (format: BookFormat) =>
  sql<number>`exists (select 1 from ${sql.table(format)} where book_uuid = book.uuid)`
