import type { Kysely } from 'kysely'
import { db } from '#app/database/handles.ts'
import type { TableRow } from '#app/database/schema.ts'

type Table = 'book' | 'ebook' | 'audiobook' | 'readaloud'

/** Reads a few columns of a book, or of one of its formats. */
export const readColumns = <T extends Table, Column extends keyof TableRow<T> & string>(
  table: T,
  bookUuid: string,
  ...columns: Column[]
) =>
  (db as Kysely<any>)
    .selectFrom(table as string)
    .select(columns)
    .where(table === 'book' ? 'uuid' : 'bookUuid', '=', bookUuid)
    .executeTakeFirst() as Promise<Pick<TableRow<T>, Column> | undefined>
