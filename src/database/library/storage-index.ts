import { sql } from 'kysely'
import {
  computeBookStorageDir,
  hydrateBookStorageIndex,
  setBookStorageDir,
} from '#app/core/storage-layout.ts'
import { db, rawDb } from '../handles.ts'

/** By hand: the query builder would take as long to make records of a large library's rows as to read them. */
export const readBookFolders = () => rawDb.execute('select uuid, storage_dir from book')

/** Makes the folders of all books known, and gives one to each book that has none yet. */
export async function hydrateBookStorageIndexFromDb(reading = readBookFolders()): Promise<void> {
  let allHoused = true
  for (const [uuid, storageDir] of (await reading).values as [string, string | null][])
    if (storageDir) setBookStorageDir(uuid, storageDir)
    else allHoused = false
  if (allHoused) return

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
