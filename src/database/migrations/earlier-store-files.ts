import { logger } from '#app/core/logging/logger.ts'
import { files } from '#app/platform/storage/files.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'
import { IS_ANDROID } from '#app/platform/system.ts'

/** Letters alone: accents, blanks and what file systems mind are left out. */
const folderName = (title: string) =>
  title
    .normalize('NFKD')
    .replace(/[^ -~]|[\s\-/\\:?*"<>|#%[\]]/g, '')
    .slice(0, 80) || 'Untitled'

const inBrackets = (text: string) => (IS_ANDROID ? `(${text})` : `[${text}]`)

export const carriedBookFolder = (uuid: string, title: string) =>
  `Books/SideLoaded${inBrackets('local')}/${folderName(title)}${inBrackets(uuid)}`

async function move(what: string, from: string, folder: string, name: string) {
  try {
    await files.makeDirectoryAsync(folder, { intermediates: true })
    await files.moveAsync({ from: dataDirectory + from, to: folder + name })
  } catch (error) {
    logger.error(`Failed to move ${what}, skipping`, error)
  }
}

/**
 * The first version kept its files by the book's number. What can't be moved stays there; another try goes on where
 * this one stopped.
 */
export async function moveBookFiles(id: number, uuid: string, title: string) {
  const folder = `${dataDirectory}${carriedBookFolder(uuid, title)}/`
  const archive = `${folderName(title)}_readaloud${inBrackets(uuid)}.epub`
  await move('archive', `books/archives/${id}.epub`, folder, archive)
  await move('extracted book', `books/extracted/${id}/`, `${folder}extracted/`, 'readaloud/')
}
