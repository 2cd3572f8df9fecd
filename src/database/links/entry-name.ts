import { type RawBuilder, sql } from 'kysely'
import { hasPlaceholderTitle } from '#app/database/books/placeholder-titles.ts'
import { everyCopy } from './entry-members.ts'
import { linkingEnabled } from './linking-mode.ts'

/** The copy that represents the entry of the query's `book` in the library. */
export const entryUuid = (): RawBuilder<string> =>
  linkingEnabled()
    ? sql`(select entry_uuid from book_entry where book_uuid = book.uuid)`
    : sql.ref('book.uuid')

/**
 * The name of the entry of the query's `book`: the title of the copy that represents it, or of another one while that
 * has none. Use it wherever the user reads which book it is. Only lists of copies show each copy's own title.
 */
export const entryDisplayTitle = (): RawBuilder<string> =>
  linkingEnabled()
    ? sql`(select copy.title from book copy where copy.uuid in ${everyCopy}
        order by ${hasPlaceholderTitle('copy')}, copy.uuid = ${entryUuid()} desc, copy.created_at limit 1)`
    : sql.ref('book.title')
