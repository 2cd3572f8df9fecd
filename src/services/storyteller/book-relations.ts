import { uniqBy } from 'es-toolkit/array'
import { type Kysely, sql } from 'kysely'
import { db } from '#app/database/handles.ts'
import { insertRows, orSkip } from '#app/database/insert-rows.ts'
import type { Database } from '#app/database/schema.ts'
import { valueList } from '#app/database/value-list.ts'
import { randomUUID } from '#app/platform/random.ts'
import type { StorytellerBook } from './book-record.ts'

/* Stores the creators, series and tags of a server's books. */

export type ImportedBook = { record: StorytellerBook; bookUuid: string }
type NamedTable = 'creator' | 'series' | 'tag'
type Named = { uuid: string; name: string; fileAs?: string | null }

/** Authors first, because a book links a person only once, and one who narrates their own book must stay its author. */
const creditsOf = ({ authors, narrators, creators }: StorytellerBook) => [
  ...authors.map((person) => ({ ...person, role: 'aut' })),
  ...narrators.map((person) => ({ ...person, role: 'nrt' })),
  ...creators,
]

/** Returns those of the rows that books of other sources have, too. */
async function findShared(
  handle: Kysely<Database>,
  table: NamedTable,
  serverUuid: string,
  uuids: readonly string[],
): Promise<Set<string>> {
  if (!uuids.length) return new Set()
  const row = sql.ref(`link.${table}_uuid`)
  const { rows } = await sql<{ uuid: string }>`select distinct ${row} as uuid
    from ${sql.table(`book_to_${table}`)} link join book on book.uuid = link.book_uuid
    where ${row} in ${valueList(uuids)} and book.server_uuid is not ${serverUuid}`.execute(handle)
  return new Set(rows.map(({ uuid }) => uuid))
}

/**
 * Creates or renames the server's row for each name. Returns the row to which books link, by name. That is the
 * library's first one with the name, so that an author has one page for the books of all sources.
 */
async function resolveNames(
  handle: Kysely<Database>,
  table: NamedTable,
  serverUuid: string,
  mentions: Named[],
): Promise<Map<string, string>> {
  const named = uniqBy(mentions, ({ name }) => name)
  if (!named.length) return new Map()
  const { rows } = await sql<
    Named & { serverUuid: string | null }
  >`select uuid, name, server_uuid from ${sql.table(table)}
    where name in ${valueList(named.map(({ name }) => name))} or uuid in ${valueList(named.map(({ uuid }) => uuid))}
    order by rowid`.execute(handle)
  const byUuid = new Map(rows.map((row) => [row.uuid, row]))
  const isRenamed = ({ uuid, name }: Named) => byUuid.has(uuid) && byUuid.get(uuid)!.name !== name
  const renamedUuids = named.filter(isRenamed).map(({ uuid }) => uuid)
  const shared = await findShared(handle, table, serverUuid, renamedUuids)
  const ownNames = new Set(rows.filter((row) => row.serverUuid === serverUuid).map(({ name }) => name))

  const written = named
    .filter(({ name }) => !ownNames.has(name))
    .map(({ uuid: given, name, fileAs }) => {
      const holder = byUuid.get(given)
      // The same server may have been added twice, and each has its own rows. Books of other sources keep the former name
      const isTaken = holder && (holder.serverUuid !== serverUuid || shared.has(given))
      const uuid = !given || isTaken ? randomUUID() : given
      byUuid.set(uuid, { uuid, name, serverUuid })
      return { uuid, name, serverUuid, fileAs: table === 'creator' ? (fileAs ?? name) : undefined }
    })
  const renamed =
    table === 'creator' ? sql`name = excluded.name, file_as = excluded.file_as` : sql`name = excluded.name`
  await insertRows(handle, table, written, sql`on conflict (uuid) do update set ${renamed}`)
  return new Map([...byUuid.values()].toReversed().map(({ name, uuid }) => [name, uuid]))
}

export async function replaceRelations(
  handle: Kysely<Database>,
  serverUuid: string,
  books: ImportedBook[],
): Promise<void> {
  const bookUuids = valueList(books.map(({ bookUuid }) => bookUuid))
  for (const links of ['bookToCreator', 'bookToSeries', 'bookToTag'] as const)
    await handle.deleteFrom(links).where('bookUuid', 'in', bookUuids).execute()

  async function resolveLinks<Mention extends Named>(
    table: NamedTable,
    mentionsOf: (record: StorytellerBook) => Mention[],
  ) {
    const links = books.flatMap(({ record, bookUuid }) =>
      mentionsOf(record).map((mention) => ({ bookUuid, mention })),
    )
    const uuids = await resolveNames(
      handle,
      table,
      serverUuid,
      links.map(({ mention }) => mention),
    )
    return links.flatMap(({ bookUuid, mention }) => {
      const target = uuids.get(mention.name)
      return target ? [{ link: { uuid: randomUUID(), bookUuid }, target, mention }] : []
    })
  }

  const credits = await resolveLinks('creator', creditsOf)
  await insertRows(
    handle,
    'bookToCreator',
    credits.map(({ link, target, mention }) => ({
      ...link,
      creatorUuid: target,
      role: mention.role ?? null,
    })),
    orSkip,
  )
  const series = await resolveLinks('series', (record) => record.series)
  await insertRows(
    handle,
    'bookToSeries',
    series.map(({ link, target, mention }) => ({
      ...link,
      seriesUuid: target,
      position: mention.position ?? null,
      featured: `${Boolean(mention.featured)}` as const,
    })),
    orSkip,
  )
  const tags = await resolveLinks('tag', (record) => record.tags)
  await insertRows(
    handle,
    'bookToTag',
    tags.map(({ link, target }) => ({ ...link, tagUuid: target })),
    orSkip,
  )
}

const NAMED_IN: [NamedTable, (record: StorytellerBook) => Named[]][] = [
  ['creator', ({ authors, narrators, creators }) => [...authors, ...narrators, ...creators]],
  ['series', ({ series }) => series],
  ['tag', ({ tags }) => tags],
]

/** Deletes the server's creators, series and tags that its list no longer contains, except those of existing books. */
export const trimDeletedServerBooks = (
  records: readonly StorytellerBook[],
  serverUuid: string,
): Promise<void> =>
  db.transaction().execute(async (transaction) => {
    for (const [table, namedIn] of NAMED_IN) {
      const names = new Set(records.flatMap(namedIn).map(({ name }) => name))
      const unnamed = sql`server_uuid = ${serverUuid} and name not in ${valueList([...names])}`
      await sql`update ${sql.table(table)} set server_uuid = null where ${unnamed} and uuid in (
        select ${sql.ref(`${table}_uuid`)} from ${sql.table(`book_to_${table}`)} where book_uuid in (select uuid from book))`.execute(
        transaction,
      )
      await sql`delete from ${sql.table(table)} where ${unnamed}`.execute(transaction)
    }
  })
