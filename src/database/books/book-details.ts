import { type RawBuilder, sql } from 'kysely'
import { ofEntryList, seriesDonor } from '#app/database/entries/copies.ts'
import { all, columns, one, record } from '#app/database/json-records.ts'
import { entryMemberUuids } from '#app/database/links/entry-members.ts'
import type { Bit, Database, TableRow } from '#app/database/schema.ts'
import { personKeyOf, tagKeyOf } from '#app/database/sort-key.ts'

/* Values that belong to a book, as expressions for queries over `book`. */

/** Authors or narrators, each name once. Merged with those of the copies, the book's own spelling holds. */
export function creditedPeople(role: 'aut' | 'nrt', merged: boolean) {
  const name = sql<string>`creator.name`
  const own = sql`max(iif(credit.book_uuid = book.uuid, creator.name, null))`
  return sql`(select min(creator.uuid) as uuid, ${merged ? sql`coalesce(${own}, min(creator.name))` : name} as name,
      min(creator.file_as) as file_as, min(creator.created_at) as created_at
    from book_to_creator credit join creator on creator.uuid = credit.creator_uuid
    where ${merged ? ofEntryList('credit.bookUuid', role === 'aut' ? 'authors' : 'narrators') : sql`credit.book_uuid = book.uuid`} and credit.role = ${sql.lit(role)}
    group by ${merged ? personKeyOf(name) : name} order by ${merged ? personKeyOf(name) : name}) creator`
}
export const credits = (role: 'aut' | 'nrt', merged: boolean) =>
  all(record(columns('creator', ['uuid', 'name', 'fileAs', 'createdAt'])), creditedPeople(role, merged))
export const creditedNames = (role: 'aut' | 'nrt', merged: boolean) =>
  all(record(columns('creator', ['name'])), creditedPeople(role, merged))
export const otherCredits = () =>
  all(
    record({
      ...columns('creator', ['uuid', 'name', 'fileAs', 'createdAt']),
      role: sql<string>`creator.role`,
    }),
    sql`(select min(creator.uuid) as uuid, creator.name, min(creator.file_as) as file_as, min(credit.role) as role,
        min(creator.created_at) as created_at
      from book_to_creator credit join creator on creator.uuid = credit.creator_uuid
      where credit.book_uuid = book.uuid and credit.role not in ('aut', 'nrt')
      group by creator.name order by creator.name) creator`,
  )

export function taggedWith(merged: boolean) {
  const own = (column: RawBuilder<unknown>) =>
    sql`coalesce(max(iif(link.book_uuid = book.uuid, ${column}, null)), min(${column}))`
  return merged
    ? sql`(select ${own(sql`tag.uuid`)} as uuid, ${own(sql`tag.name`)} as name, min(tag.created_at) as created_at
        from book_to_tag link join tag on tag.uuid = link.tag_uuid
        where ${ofEntryList('link.bookUuid', 'tags')} group by ${tagKeyOf(sql`tag.name`)} order by ${tagKeyOf(sql`tag.name`)}) tag`
    : // beside min() the other columns come from the row that has it
      sql`(select tag.uuid, tag.name, min(tag.created_at) as created_at
        from book_to_tag link join tag on tag.uuid = link.tag_uuid
        where link.book_uuid = book.uuid group by tag.name order by tag.name) tag`
}
export const tags = (merged: boolean) =>
  all(record(columns('tag', ['uuid', 'name', 'createdAt'])), taggedWith(merged))

export const inSeries = (donorFill: boolean) =>
  sql`book_to_series link join series on series.uuid = link.series_uuid
    where link.book_uuid = ${seriesDonor(donorFill)}`
export const series = (donorFill: boolean) =>
  all(
    record({
      ...columns('series', ['uuid', 'name', 'createdAt']),
      featured: sql<TableRow<'bookToSeries'>['featured']>`link.featured`,
      position: sql<number | null>`link.position`,
    }),
    inSeries(donorFill),
  )

/** `addedAt` is when the first copy joined. */
export const lists = () =>
  all(
    record({
      ...columns('list', ['uuid', 'name', 'slug', 'sortOrder', 'createdAt']),
      addedAt: sql<string>`list.added_at`,
      position: sql<number>`list.position`,
    }),
    sql`(select list.*, min(link.created_at) as added_at, min(link.position) as position
      from book_to_list link join list on list.uuid = link.list_uuid
      where link.book_uuid in ${entryMemberUuids()} group by list.uuid order by list.uuid) list`,
  )

/** The furthest status of all copies. */
export const status = () =>
  one(
    record({
      ...columns('status', ['uuid', 'name', 'createdAt']),
      dirty: sql<TableRow<'bookToStatus'>['dirty']>`link.dirty`,
    }),
    sql`book_to_status link join status on status.uuid = link.status_uuid
      where link.book_uuid in ${entryMemberUuids()}
      order by status.name = 'Completed' desc, status.name = 'Reading' desc, link.book_uuid limit 1`,
  )

/** Null in `light` queries, for columns that are too large for lists. */
export const unlessLight = <T>(light: boolean, column: string): RawBuilder<T | null> =>
  light ? sql`null` : sql.ref(column)

/** The record of a table that the query has joined to `book`, or null without a row. */
const joined = <T>(table: keyof Database, row: RawBuilder<T>) =>
  sql<T | null>`iif(${sql.ref(`${table}.bookUuid`)} is null, null, ${row})`

export const ebook = (light: boolean) =>
  joined(
    'ebook',
    record({
      ...columns('ebook', ['uuid', 'downloadStatus', 'downloadProgress', 'createdAt', 'updatedAt']),
      format: sql<'ebook'>`'ebook'`,
      manifest: unlessLight<TableRow<'ebook'>['manifest']>(light, 'ebook.manifest'),
    }),
  )
export const audiobook = (light: boolean) =>
  joined(
    'audiobook',
    record({
      ...columns('audiobook', [
        'uuid',
        'downloadStatus',
        'downloadProgress',
        'createdAt',
        'fileSizeBytes',
        'durationSeconds',
      ]),
      format: sql<'audiobook'>`'audiobook'`,
      manifest: unlessLight<TableRow<'audiobook'>['manifest']>(light, 'audiobook.manifest'),
    }),
  )
export const readaloud = (light: boolean) =>
  joined(
    'readaloud',
    record({
      ...columns('readaloud', [
        'uuid',
        'downloadStatus',
        'downloadProgress',
        'status',
        'generated',
        'swapRequestedAt',
        'createdAt',
      ]),
      format: sql<'readaloud'>`'readaloud'`,
      epubManifest: unlessLight<TableRow<'readaloud'>['epubManifest']>(light, 'readaloud.epubManifest'),
      audioManifest: unlessLight<TableRow<'readaloud'>['audioManifest']>(light, 'readaloud.audioManifest'),
    }),
  )
export const podcast = () =>
  joined(
    'podcast',
    record({
      ...columns('podcast', [
        'source',
        'showType',
        'episodeCount',
        'unplayedCount',
        'latestPublishedAt',
        'latestNewAt',
        'addedAt',
      ]),
      hasDownloads: sql<Bit>`exists (select 1 from podcast_episode
        where book_uuid = podcast.book_uuid and download_status = 'DOWNLOADED')`,
    }),
  )
export const narrationJob = () =>
  joined(
    'narrationJob',
    record(columns('narrationJob', ['bookUuid', 'status', 'chaptersDone', 'chaptersTotal', 'error'])),
  )
/** The book's own live place. */
export const position = () =>
  joined('position', record(columns('position', ['uuid', 'locator', 'timestamp', 'createdAt', 'heardPage'])))
