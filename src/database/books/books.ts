import { type Kysely, sql } from 'kysely'
import { computeBookStorageDir, setBookStorageDir } from '#app/core/files/storage-layout.ts'
import { type EntryBook, getBook } from '#app/database/entries/entry-books.ts'
import { logSkippedWrite, parentExists } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'
import { insertRows } from '#app/database/insert-rows.ts'
import type { BookFormat, Database, NewTableRow, TableRowChange } from '#app/database/schema.ts'
import { valueList } from '#app/database/value-list.ts'
import { randomUUID } from '#app/platform/random.ts'
import { linkCreators, setCreators } from './creators.ts'
import { reapplyMetadataOverrides } from './metadata.ts'
import { linkSeries, linkTags } from './series-and-tags.ts'

type WithoutBook<Table extends BookFormat | 'position'> = Omit<NewTableRow<Table>, 'bookUuid'>
export type BookRelations = {
  /** A status's uuid. */
  status?: string
  ebook?: WithoutBook<'ebook'>
  audiobook?: WithoutBook<'audiobook'>
  readaloud?: WithoutBook<'readaloud'>
  creators?: readonly { uuid: string; name: string; fileAs?: string | null; role?: string | null }[]
  /** The first one is featured. */
  series?: readonly { uuid: string; name: string; position?: number | null }[]
  tags?: readonly { uuid: string; name: string }[]
  position?: WithoutBook<'position'>
}
export type NewBook = BookRelations & { book: NewTableRow<'book'> }

/** Chooses the books' folders and notes them in the index. */
async function withFolders(handle: Kysely<Database>, books: readonly NewTableRow<'book'>[]) {
  const servers = new Set(books.flatMap(({ storageDir, serverUuid }) => (!storageDir && serverUuid) || []))
  const named = servers.size
    ? await handle
        .selectFrom('server')
        .select(['uuid', 'name'])
        .where('uuid', 'in', valueList([...servers]))
        .execute()
    : []
  const names = new Map(named.map(({ uuid, name }) => [uuid, name]))
  return books.map((book) => {
    if (book.storageDir) return book
    const serverUuid = book.serverUuid ?? null
    const serverName = names.get(serverUuid ?? '') ?? null
    const storageDir = computeBookStorageDir({ uuid: book.uuid, title: book.title, serverUuid, serverName })
    setBookStorageDir(book.uuid, storageDir)
    return { ...book, storageDir }
  })
}

/** Removes repeated names, as a book has one link for each. The first one counts. */
function distinctPeople(people: NonNullable<BookRelations['creators']>) {
  const names = new Set<string>()
  return people.flatMap((one) => {
    if (names.has(one.name)) return []
    names.add(one.name)
    return { ...one, role: one.role ?? 'aut' }
  })
}

/** Inserts any number of books with everything that belongs to them, in a few statements. */
export async function createBooks(handle: Kysely<Database>, books: readonly NewBook[]): Promise<void> {
  if (!books.length) return
  /** The values of one kind of all books, each with the uuid of its book. */
  const related = <Value extends object>(valuesOf: (book: NewBook) => Value | readonly Value[] | undefined) =>
    books.flatMap((one) =>
      [valuesOf(one) ?? []].flat().map((value) => ({ ...(value as Value), bookUuid: one.book.uuid })),
    )

  const withFolder = await withFolders(
    handle,
    books.map(({ book }) => book),
  )
  await insertRows(handle, 'book', withFolder)
  await insertRows(
    handle,
    'bookToStatus',
    books.flatMap(({ book, status }) =>
      status ? { uuid: randomUUID(), bookUuid: book.uuid, statusUuid: status, ownStatusUuid: status } : [],
    ),
    // A status is kept when its book is deleted. If the same book comes back, the user's choice is used
    sql`on conflict (book_uuid) do update set status_uuid = excluded.status_uuid where dirty = 'false'`,
  )
  for (const format of ['readaloud', 'ebook', 'audiobook'] as const)
    await insertRows(
      handle,
      format as 'ebook',
      related((one) => one[format as 'ebook']),
    )
  await linkCreators(
    handle,
    related(({ creators }) => distinctPeople(creators ?? [])),
  )
  await linkSeries(
    handle,
    related(({ series }) => series),
  )
  await linkTags(
    handle,
    related(({ tags }) => tags),
  )
  await insertRows(
    handle,
    'position',
    related(({ position }) => position),
    // An orphaned row may wait under the same uuid
    sql`on conflict (book_uuid) do update set locator = excluded.locator, timestamp = excluded.timestamp,
      settled_locator = excluded.settled_locator, settled_at = excluded.settled_at`,
  )
}

/** Keeps the user's edits of a book that comes back. Returns nothing within a transaction. */
export async function createBook(
  book: NewTableRow<'book'>,
  relations: BookRelations = {},
  transaction?: Kysely<Database>,
): Promise<EntryBook | null> {
  async function create(handle: Kysely<Database>) {
    await createBooks(handle, [{ book, ...relations }])
    await reapplyMetadataOverrides(handle, [book.uuid])
  }
  if (transaction) {
    await create(transaction)
    return null
  }
  await db.transaction().execute(create)
  return getBook(book.uuid)
}

export async function updateBook(bookUuid: string, values: TableRowChange<'book'>): Promise<void> {
  await db.updateTable('book').set(values).where('uuid', '=', bookUuid).execute()
}

/** Stores the authors that a source names. Does nothing for a book that has been deleted. */
async function setBookCreatorsByNames(
  bookUuid: string,
  names: readonly string[],
  role: string,
  transaction: Kysely<Database>,
): Promise<void> {
  if (await parentExists(transaction, { table: 'book', uuid: bookUuid }))
    await setCreators(transaction, bookUuid, names, role)
  else logSkippedWrite('setBookCreatorsByNames', 'book')
}
/** Does the same, but keeps authors that the user has edited. */
export async function setBookAuthorsByNames(
  bookUuid: string,
  names: readonly string[],
  transaction: Kysely<Database>,
): Promise<void> {
  await setBookCreatorsByNames(bookUuid, names, 'aut', transaction)
  await reapplyMetadataOverrides(transaction, [bookUuid])
}
