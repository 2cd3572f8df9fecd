import { sql } from 'kysely'
import {
  computeBookStorageDir,
  hydrateBookStorageIndex,
  hydrateBookStorageIndexOnDemand,
} from '#app/core/files/storage-layout.ts'
import { db, rawDb } from '#app/database/handles.ts'

/** A line for each book, all as one piece of bytes: ten thousand rows would take a start several times as long. */
export const readBookFolders = () =>
  rawDb.execute(`select cast(group_concat(uuid || '|' || storage_dir, char(10)) as blob),
    count(*) filter (where ifnull(storage_dir, '') = '') from book`)
const housedBook = (line: string) => {
  const end = line.indexOf('|')
  return { uuid: line.slice(0, end), storageDir: line.slice(end + 1) }
}

/** Makes the folders of all books known, and gives one to each book that has none yet. */
export async function hydrateBookStorageIndexFromDb(reading = readBookFolders()): Promise<void> {
  const [lines, homelessCount] = (await reading).values[0] as [Uint8Array | null, number]
  if (lines)
    hydrateBookStorageIndexOnDemand(() => new TextDecoder().decode(lines).split('\n').map(housedBook))
  if (!homelessCount) return

  const homeless = await db
    .selectFrom('book')
    .leftJoin('server', 'server.uuid', 'book.serverUuid')
    .select(['book.uuid', 'book.title', 'book.serverUuid', 'server.name as serverName'])
    .where((is) => is.or([is('book.storageDir', 'is', null), is('book.storageDir', '=', '')]))
    .execute()
  const housed = homeless.map((book) => ({ uuid: book.uuid, storageDir: computeBookStorageDir(book) }))
  hydrateBookStorageIndex(housed)
  await sql`update book set storage_dir = housed.value ->> 'storageDir'
    from json_each(${JSON.stringify(housed)}) housed
    where book.uuid = housed.value ->> 'uuid'`.execute(db)
}
