import { sql } from 'kysely'
import { computeBookStorageDir, hydrateBookStorageIndex } from '#app/core/storage-layout.ts'
import { db, rawDb } from '../handles.ts'

/** Makes the folders of all books known, and gives one to each book that has none yet. */
export async function hydrateBookStorageIndexFromDb(): Promise<void> {
  // Every start waits for this, so the rows of a large library skip the query builder, and its reads needn't wait for them
  const { values } = await rawDb.execute('select uuid, storage_dir from book')
  const books = values.map(([uuid, storageDir]) => ({ uuid, storageDir }) as Housed)
  hydrateBookStorageIndex(books, { keepUnlisted: true })
  if (books.every(({ storageDir }) => storageDir)) return

  const homeless = await db
    .selectFrom('book')
    .leftJoin('server', 'server.uuid', 'book.serverUuid')
    .select(['book.uuid', 'book.title', 'book.serverUuid', 'server.name as serverName'])
    .where((is) => is.or([is('book.storageDir', 'is', null), is('book.storageDir', '=', '')]))
    .execute()
  const housed = homeless.map((book) => ({ uuid: book.uuid, storageDir: computeBookStorageDir(book) }))
  hydrateBookStorageIndex(housed, { keepUnlisted: true })
  await sql`update book set storage_dir = housed.value ->> 'storageDir'
    from json_each(${JSON.stringify(housed)}) housed
    where book.uuid = housed.value ->> 'uuid'`.execute(db)
}
type Housed = { uuid: string; storageDir: string | null }
