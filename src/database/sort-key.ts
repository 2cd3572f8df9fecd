import { type RawBuilder, sql } from 'kysely'

/**
 * What to sort a title or a name by: its `sortKey`. Texts in ASCII only need lower case, which is much faster in the
 * database.
 */
export const sortKeyOf = (text: RawBuilder<string | null>): RawBuilder<string | null> =>
  sql`iif(octet_length(${text}) = length(${text}), lower(${text}), sort_key(${text}))`
