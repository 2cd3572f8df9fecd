import { type RawBuilder, type SqlBool, sql } from 'kysely'

/* Stories that go on, chapter by chapter, as conditions and values of a query over `book`. */

export const bookIsRoyalRoad = (book = 'book'): RawBuilder<SqlBool> =>
  sql`(${sql.ref(`${book}.uuid`)} in (select book_uuid from royal_road_fiction where book_uuid is not null))`
export const bookIsSerial = (): RawBuilder<SqlBool> =>
  sql`((book.server_uuid in (select uuid from server where provider = 'patreon_manual')) is true
    or ${bookIsRoyalRoad()})`

/** How long a show has new episodes after the last one came: 14 days. */
export const NEW_EPISODE_WINDOW_MS = 1_209_600_000

/** A podcast show. */
export const bookIsShow = (): RawBuilder<SqlBool> => sql`(book.uuid in (select book_uuid from podcast))`
export const bookIsSerialOrShow = (): RawBuilder<SqlBool> => sql`(${bookIsShow()} or ${bookIsSerial()})`

/** A campaign that is followed without paying, while only paid ones are wanted. */
export const bookIsHiddenFreePatreon = (): RawBuilder<SqlBool> =>
  sql`(book.patreon_post_id is not null
    and coalesce((select value from preferences where name = 'patreonPaidOnly' order by rowid desc limit 1), 'true') = 'true'
    and exists (select 1 from patreon_membership where server_uuid = book.server_uuid and paid = 0
      and campaign_id = substr(book.patreon_post_id, 10)))`

export type SerialChapters = {
  total: number
  /** How many lie before the one being read. */
  current: number | null
}

const fileOf = (href: RawBuilder<unknown>) =>
  sql`ltrim(substr(${href}, 1, instr(${href} || '#', '#') - 1), '/')`
/**
 * Returns how many chapters a serial has, and how many come before the current one; null without a table of contents.
 * The source can have more chapters than the book.
 */
export const serialChapters = (): RawBuilder<SerialChapters | null> =>
  sql`case when ${bookIsSerial()} then (
    select json_object(
      'total', max(json_array_length(manifest, '$.toc'), coalesce((
        select max(iif(json_valid(chapters), json_array_length(chapters), 0)) from royal_road_fiction
        where book_uuid = book.uuid), 0)),
      'current', (
        select entry.key from position, json_each(ebook.manifest, '$.toc') entry
        where position.book_uuid = book.uuid and json_valid(coalesce(settled_locator, locator))
          and ${fileOf(sql`entry.value ->> '$.href'`)}
            = ${fileOf(sql`coalesce(settled_locator, locator) ->> '$.href'`)}
        order by entry.key limit 1))
    from ebook where book_uuid = book.uuid
      and iif(json_valid(manifest), json_array_length(manifest, '$.toc'), 0) > 0) end`
