import { type RawBuilder, sql } from 'kysely'

/**
 * What to sort a title or a name by: its `sortKey`. Texts in ASCII only need lower case, which is much faster in the
 * database.
 */
export const sortKeyOf = (text: RawBuilder<string | null>): RawBuilder<string | null> =>
  sql`iif(octet_length(${text}) = length(${text}), lower(${text}), sort_key(${text}))`

/** Equal for a person's names that sources write differently. Names in ASCII only lack case and blanks. */
export const personKeyOf = (name: RawBuilder<string>): RawBuilder<string> =>
  sql`iif(octet_length(${name}) = length(${name}), ${withoutBlanks(name)}, comparable_name(${name}))`
/** The same for tags. */
export const tagKeyOf = (name: RawBuilder<string>): RawBuilder<string> =>
  sql`iif(octet_length(${name}) = length(${name}), ${withoutBlanks(name)}, sort_key(${name}))`
const withoutBlanks = (name: RawBuilder<string>) =>
  sql`lower(trim(replace(replace(replace(${name}, '  ', ' '), '  ', ' '), '  ', ' ')))`
