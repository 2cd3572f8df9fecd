import { sql } from 'kysely'
import { computeBookStorageDir, hydrateBookStorageIndex } from '#app/core/storage-layout.ts'
import { db } from '../handles.ts'

/** Makes the folders of all books known, and gives one to each book that has none yet. */
export async function hydrateBookStorageIndexFromDb(): Promise<void> {
  const [known, homeless] = await Promise.all([
    db.selectFrom('book').select(['uuid', 'storageDir']).where('storageDir', '<>', '').execute(),
    db
      .selectFrom('book')
      .leftJoin('server', 'server.uuid', 'book.serverUuid')
      .select(['book.uuid', 'book.title', 'book.serverUuid', 'server.name as serverName'])
      .where((is) => is.or([is('book.storageDir', 'is', null), is('book.storageDir', '=', '')]))
      .execute(),
  ])
  const housed = homeless.map((book) => ({ uuid: book.uuid, storageDir: computeBookStorageDir(book) }))
  hydrateBookStorageIndex([...known, ...housed], { keepUnlisted: true })
  if (!housed.length) return
  await sql`update book set storage_dir = housed.value ->> 'storageDir'
    from json_each(${JSON.stringify(housed)}) housed
    where book.uuid = housed.value ->> 'uuid'`.execute(db)
}
