import { carriedBookFolder } from './earlier-store-files.ts'
import { addColumns, dropColumns, updateEach, type Handle } from './statements.ts'

export async function up(db: Handle) {
  await addColumns(db, 'book', { storage_dir: 'text' })
  // The first step moved the files of these there, when there was no column yet to note it
  const carried: { uuid: string; title: string }[] = await db
    .selectFrom('book')
    .innerJoin('readaloud', 'readaloud.book_uuid', 'book.uuid')
    .select(['book.uuid', 'book.title'])
    .where('book.id', 'is not', null)
    .where('readaloud.download_status', '=', 'DOWNLOADED')
    .execute()
  const folders = carried.map(({ uuid, title }) => ({ uuid, value: carriedBookFolder(uuid, title) }))
  await updateEach(db, 'book', 'storage_dir', folders)
}
export const down = (db: Handle) => dropColumns(db, 'book', 'storage_dir')
