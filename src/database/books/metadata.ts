import { pickBy } from 'es-toolkit/object'
import { isEmptyObject, isEqual } from 'es-toolkit/predicate'
import { type Kysely, type SqlBool, sql } from 'kysely'
import { logSkippedWrite, parentExists } from '#app/database/guarded-writes.ts'
import { db, inTransaction } from '#app/database/handles.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import type { BookMetadata, Database, TableRow, TableRowChange } from '#app/database/schema.ts'
import { markFilesShelfDirty } from '#app/database/storage/files-shelf-marks.ts'
import { updateRows } from '#app/database/update-rows.ts'
import { valueList } from '#app/database/value-list.ts'
import { setCreators } from './creators.ts'
import { setSeries, setTags } from './series-and-tags.ts'

/*
 * The user's edits of a server's book are stored separately, and override later values from the server. Triggers of the
 * table `book` protect the edited columns, and each import keeps the edited lists of names. Undoing restores what the
 * server said last (`base`).
 */

type Lists = Pick<BookMetadata, 'authors' | 'narrators' | 'series' | 'tags'>
/** A list that is given replaces the old one, also when it is empty. */
export type BookMetadataUpdate = Lists & { columns: TableRowChange<'book'> }

/** Columns and lists in one record, as overrides are stored. */
export const updateToFields = ({ columns, ...lists }: BookMetadataUpdate): BookMetadata =>
  Object.fromEntries(Object.entries({ ...columns, ...lists }).filter(([, value]) => value !== undefined))
export function fieldsToUpdate(fields: BookMetadata): BookMetadataUpdate {
  const { authors, narrators, series, tags, ...columns } = fields
  return { columns: columns as TableRowChange<'book'>, authors, narrators, series, tags }
}

export async function writeBookMetadata(
  handle: Kysely<Database>,
  bookUuid: string,
  { columns, authors, narrators, series, tags }: BookMetadataUpdate,
): Promise<void> {
  if (!(await parentExists(handle, { table: 'book', uuid: bookUuid })))
    return logSkippedWrite('writeBookMetadata', 'book')
  // The time makes sure that there is something to set
  if (Object.keys(columns).length)
    await updateRows(handle, 'book', { uuid: bookUuid }, { ...columns, updatedAt: sql`current_timestamp` })
  if (authors) await setCreators(handle, bookUuid, authors, 'aut')
  if (narrators) await setCreators(handle, bookUuid, narrators, 'nrt')
  if (series) await setSeries(handle, bookUuid, series)
  if (tags) await setTags(handle, bookUuid, tags)
}

const overrides = (handle: Kysely<Database>, bookUuids: readonly string[]) =>
  handle
    .selectFrom('bookMetadataOverride')
    .select(['bookUuid', 'fields', 'base'])
    .where('bookUuid', 'in', valueList(bookUuids))
const parseFields = (stored: unknown): BookMetadata => decodeJsonObject(stored) ?? {}

/** What the book's source said last about the fields that the user has edited since. */
export const getSourceMetadata = async (bookUuid: string): Promise<BookMetadata> =>
  parseFields((await overrides(db, [bookUuid]).executeTakeFirst())?.base)

/** `previous` turns the edited values back into those from before the edit. */
export async function saveMetadataOverride(
  bookUuid: string,
  update: BookMetadataUpdate,
  previous: BookMetadataUpdate,
  ownTransaction?: Kysely<Database>,
): Promise<void> {
  await inTransaction(ownTransaction, async (transaction) => {
    const stored = await overrides(transaction, [bookUuid]).executeTakeFirst()
    const fields = JSON.stringify({ ...parseFields(stored?.fields), ...updateToFields(update) })
    // The values before the first edit are those to restore
    const base = JSON.stringify({ ...updateToFields(previous), ...parseFields(stored?.base) })
    const updatedAt = Date.now()
    await transaction
      .insertInto('bookMetadataOverride')
      .values({ bookUuid, fields, base, createdAt: updatedAt, updatedAt })
      .onConflict((conflict) => conflict.column('bookUuid').doUpdateSet({ fields, base, updatedAt }))
      .execute()
    await writeBookMetadata(transaction, bookUuid, update)
  })
  markFilesShelfDirty()
}

export async function clearMetadataOverride(
  bookUuid: string,
  ownTransaction?: Kysely<Database>,
): Promise<void> {
  await inTransaction(ownTransaction, async (transaction) => {
    const stored = await overrides(transaction, [bookUuid]).executeTakeFirst()
    if (!stored) return
    // Deleted first, or its triggers would restore the edit
    await transaction.deleteFrom('bookMetadataOverride').where('bookUuid', '=', bookUuid).execute()
    await writeBookMetadata(transaction, bookUuid, fieldsToUpdate(parseFields(stored.base)))
  })
  markFilesShelfDirty()
}

async function readLists(handle: Kysely<Database>, bookUuid: string): Promise<Lists> {
  const people = await handle
    .selectFrom('bookToCreator')
    .innerJoin('creator', 'creator.uuid', 'creatorUuid')
    .select(['name', 'role'])
    .where('bookUuid', '=', bookUuid)
    .orderBy(sql`book_to_creator.rowid`)
    .execute()
  const namesOf = (role: string) => people.flatMap((person) => (person.role === role ? [person.name] : []))
  const series = await handle
    .selectFrom('bookToSeries')
    .innerJoin('series', 'series.uuid', 'seriesUuid')
    .select(['name', 'position'])
    .where('bookUuid', '=', bookUuid)
    .orderBy('featured', 'desc')
    .execute()
  const tags = await handle
    .selectFrom('bookToTag')
    .innerJoin('tag', 'tag.uuid', 'tagUuid')
    .select('name')
    .where('bookUuid', '=', bookUuid)
    .orderBy(sql`book_to_tag.rowid`)
    .execute()
  return { authors: namesOf('aut'), narrators: namesOf('nrt'), series, tags: tags.map(({ name }) => name) }
}

/**
 * For imports, in their own transaction, once they have replaced the people, series or tags of these books. The replaced
 * lists are what undoing the edit restores.
 */
export async function reapplyMetadataOverrides(
  handle: Kysely<Database>,
  bookUuids: readonly string[],
): Promise<void> {
  if (!bookUuids.length) return
  // The source may have renamed them
  markFilesShelfDirty()
  for (const stored of await overrides(handle, bookUuids).execute()) {
    const { columns: _, ...edited } = fieldsToUpdate(parseFields(stored.fields))
    const lists = pickBy(edited, (list) => list !== undefined)
    if (isEmptyObject(lists)) continue
    const held = await readLists(handle, stored.bookUuid)
    // The others weren't part of this import
    const replaced = pickBy(held, (list, name) => name in lists && !isEqual(list, lists[name]))
    await renewBase(handle, stored, replaced)
    await writeBookMetadata(handle, stored.bookUuid, { ...lists, columns: {} })
  }
}

/** For overrides that were inserted as rows. What they replace becomes what undoing the edit restores. */
export async function applyMetadataOverrides(
  handle: Kysely<Database>,
  bookUuids: readonly string[],
): Promise<void> {
  if (!bookUuids.length) return
  // A trigger rewrites the edited columns whenever one of them is written
  await handle
    .updateTable('book')
    .set({ title: sql`title` })
    .where('uuid', 'in', valueList(bookUuids))
    .execute()
  await reapplyMetadataOverrides(handle, bookUuids)
}

type Override = { bookUuid: string; fields: unknown; base: unknown }
async function renewBase(
  handle: Kysely<Database>,
  { bookUuid, fields, base }: Override,
  values: BookMetadata,
): Promise<void> {
  const edited = parseFields(fields)
  const renewed = pickBy(values, (_, field) => field in edited)
  if (isEmptyObject(renewed)) return
  await handle
    .updateTable('bookMetadataOverride')
    .set({ base: JSON.stringify({ ...parseFields(base), ...renewed }) })
    .where('bookUuid', '=', bookUuid)
    .execute()
}

/** After the book's server has taken these values, too: undoing the edit on this device keeps them. */
export async function noteServerMetadata(bookUuid: string, values: BookMetadata): Promise<void> {
  const stored = await overrides(db, [bookUuid]).executeTakeFirst()
  if (stored) await renewBase(db, stored, values)
}

/** Whether there are earlier details to which undoing an edit returns. */
export async function hasMetadataOverride(bookUuids: string | readonly string[]): Promise<boolean> {
  const undoable = overrides(db, [bookUuids].flat()).where(sql<SqlBool>`base <> '{}'`)
  return (await undoable.limit(1).executeTakeFirst()) !== undefined
}

export async function getBookIdentifiers(
  bookUuids: readonly string[],
): Promise<Map<string, Pick<TableRow<'book'>, 'isbn13' | 'asin'>>> {
  if (!bookUuids.length) return new Map()
  const books = await db
    .selectFrom('book')
    .select(['uuid', 'isbn13', 'asin'])
    .where('uuid', 'in', valueList(bookUuids))
    .execute()
  return new Map(books.map(({ uuid, isbn13, asin }) => [uuid, { isbn13, asin }]))
}
