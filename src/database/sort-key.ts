import { type RawBuilder, type SqlBool, sql } from 'kysely'
import { foldText } from '#app/lib/text/comparable-text.ts'

/**
 * What to sort a title or a name by: its `sortKey`. Texts in ASCII only need lower case, which is much faster in the
 * database.
 */
export const sortKeyOf = (text: RawBuilder<string | null>): RawBuilder<string | null> =>
  sql`iif(octet_length(${text}) = length(${text}), lower(${text}), sort_key(${text}))`

/**
 * Equal for a person's names that sources write differently: their `comparableName`. Names of only the letters a to z
 * need no more than lower case and single blanks, which is much faster in the database.
 */
export const personKeyOf = (name: RawBuilder<string>): RawBuilder<string> =>
  sql`iif(${name} glob '*[^A-Za-z ]*', comparable_name(${name}), ${withoutBlanks(name)})`
/** The same for tags. */
export const tagKeyOf = (name: RawBuilder<string>): RawBuilder<string> =>
  sql`iif(octet_length(${name}) = length(${name}), ${withoutBlanks(name)}, sort_key(${name}))`
const withoutBlanks = (name: RawBuilder<string>) =>
  sql`lower(trim(replace(replace(replace(${name}, '  ', ' '), '  ', ' '), '  ', ' ')))`

/**
 * Whether a search for `part` finds the text. With a parameter after `like`, SQLite would prepare the whole statement anew
 * at each run.
 */
export const containsFolded = (text: RawBuilder<unknown>, part: string): RawBuilder<SqlBool> =>
  sql`contains_folded(${text}, ${foldText(part)})`
