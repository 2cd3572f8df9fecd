/*
 * Adds `storage_dir` to `book`, then fills it for books that have a number in `id` and a readaloud
 * marked 'DOWNLOADED', and moves their files. For other books it stays null.
 */
import { carriedBookFolder, moveBookFiles } from '#app/database/migrations/earlier-store-files.ts'
import { addColumns, dropColumns, updateEach, type Handle } from '#app/database/migrations/statements.ts'

export async function up(db: Handle) {
  await addColumns(db, 'book', { storage_dir: 'text' })
  // Finds the files of books from the first version. All others get a folder when they need one
  const carried: { id: number; uuid: string; title: string }[] = await db
    .selectFrom('book')
    .innerJoin('readaloud', 'readaloud.book_uuid', 'book.uuid')
    .select(['book.id', 'book.uuid', 'book.title'])
    .where('book.id', 'is not', null)
    .where('readaloud.download_status', '=', 'DOWNLOADED')
    .execute()
  // The folder comes from the same `uuid` and `title` that `moveBookFiles` receives below.
  // Changing the arguments of only one call could make the stored folder and the moved files
  // disagree.
  const folders = carried.map(({ uuid, title }) => ({ uuid, value: carriedBookFolder(uuid, title) }))
  await updateEach(db, 'book', 'storage_dir', folders)
  for (const { id, uuid, title } of carried) await moveBookFiles(id, uuid, title)
}
export const down = (db: Handle) => dropColumns(db, 'book', 'storage_dir')
