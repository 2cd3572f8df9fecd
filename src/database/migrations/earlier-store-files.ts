import { idSuffix } from '#app/core/files/storage-layout.ts'
import { logger } from '#app/core/logging/logger.ts'
import { files } from '#app/platform/storage/files.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'

/** Returns only the letters, without accents, spaces and characters that file systems don't allow. */
const folderName = (title: string) =>
  title
    .normalize('NFKD')
    .replace(/[^ -~]|[\s\-/\\:?*"<>|#%[\]]/g, '')
    .slice(0, 80) || 'Untitled'

export const carriedBookFolder = (uuid: string, title: string) =>
  `Books/SideLoaded${idSuffix('local')}/${folderName(title)}${idSuffix(uuid)}`

async function move(what: string, from: string, folder: string, name: string) {
  try {
    await files.makeDirectoryAsync(folder, { intermediates: true })
    await files.moveAsync({ from: dataDirectory + from, to: folder + name })
  } catch (error) {
    logger.error(`Failed to move ${what}, skipping`, error)
  }
}

/**
 * Moves the files of the first version, which named them after the book's number. Files that can't be moved stay;
 * another call continues where this one stopped.
 */
export async function moveBookFiles(id: number, uuid: string, title: string) {
  const folder = `${dataDirectory}${carriedBookFolder(uuid, title)}/`
  const archive = `${folderName(title)}_readaloud${idSuffix(uuid)}.epub`
  await move('archive', `books/archives/${id}.epub`, folder, archive)
  await move('extracted book', `books/extracted/${id}/`, `${folder}extracted/`, 'readaloud/')
}
