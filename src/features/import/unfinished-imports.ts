import pLimit from 'p-limit'
import {
  BOOKS_DIR,
  computeBookStorageDir,
  getBookDirUrl,
  setBookStorageDir,
} from '#app/core/files/storage-layout.ts'
import { getBookKeyFields } from '#app/database/books/lookups.ts'
import { deleteLocalBookFiles } from '#app/database/storage/book-files.ts'
import { files } from '#app/platform/storage/files.ts'
import { cacheDirectory } from '#app/platform/storage/folders.ts'
import { imports } from '#app/platform/storage/imports.ts'
import { discardFiles } from './inbox.ts'

/*
 * A book's folder is created before its row. Meanwhile, a marker file names the folder, so that the next launch can
 * remove it if the app was closed.
 */

const markers = () => `${cacheDirectory}unfinished-imports/`
const running = new Set<string>()

/** Returns the folder and the marker of a new book, which the device creates. `urls` are the files of the book. */
export function nameImportFolder(uuid: string, title: string, urls: readonly string[] = []) {
  const storageDir = computeBookStorageDir({ uuid, title, serverUuid: null, serverName: null })
  running.add(uuid)
  setBookStorageDir(uuid, storageDir)
  const text = [storageDir, ...urls].join('\n')
  return { storageDir, toMake: { folder: getBookDirUrl(uuid), marker: markers() + uuid, text } }
}

/** Never rejects. A remaining marker is handled at the next launch. */
export async function closeImportFolder(uuid: string, { keep }: { keep: boolean }): Promise<void> {
  if (!keep) await deleteLocalBookFiles(uuid)
  await imports.removeMarker(markers() + uuid).catch(() => {})
  running.delete(uuid)
}

/** Removes copies of opened files, which earlier versions left when they were closed during an import. */
async function removeOpenedCopies(): Promise<void> {
  for (const name of await files.list(cacheDirectory))
    if (name.startsWith('openwith-')) await files.deleteAsync(cacheDirectory + name, { idempotent: true })
}

export async function removeUnfinishedImports(): Promise<void> {
  await removeOpenedCopies().catch(() => {})
  if (!(await files.exists(markers()))) return
  const uuids = await files.list(markers())
  // Several at a time, because a large import leaves hundreds
  const several = pLimit(8)
  await Promise.all(uuids.map((uuid) => several(() => removeUnfinishedImport(uuid))))
}

async function removeUnfinishedImport(uuid: string): Promise<void> {
  if (running.has(uuid)) return
  const [storageDir = '', ...urls] = (await files.readText(markers() + uuid).catch(() => '')).split('\n')
  const namesBookFolder = storageDir.startsWith(`${BOOKS_DIR}/`) && storageDir.split('/').length === 3
  const keep = !namesBookFolder || Boolean(await getBookKeyFields(uuid))
  if (!keep) setBookStorageDir(uuid, storageDir)
  // The book was saved, so its files needn't be imported again
  else await discardFiles(urls)
  await closeImportFolder(uuid, { keep })
}
