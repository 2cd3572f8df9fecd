import { logger } from '#app/core/logger.ts'
import { files } from '#app/platform/files.ts'
import { dataDirectory } from '#app/platform/folders.ts'
import { IS_ANDROID } from '#app/platform/system.ts'

/** Letters alone: accents, blanks and what file systems mind are left out. */
const folderName = (title: string) =>
  title
    .normalize('NFKD')
    .replace(/[^ -~]|[\s\-/\\:?*"<>|#%[\]]/g, '')
    .slice(0, 80) || 'Untitled'

const inBrackets = (text: string) => (IS_ANDROID ? `(${text})` : `[${text}]`)

/** Where a book of the first version has its files now, from the documents folder. */
export const carriedBookFolder = (uuid: string, title: string) =>
  `Books/SideLoaded${inBrackets('local')}/${folderName(title)}${inBrackets(uuid)}`

async function move(from: string, to: string, what: string) {
  try {
    await files.makeDirectoryAsync(to.slice(0, to.replace(/\/$/, '').lastIndexOf('/') + 1), {
      intermediates: true,
    })
    await files.moveAsync({ from, to })
  } catch (error) {
    logger.error(`Failed to move ${what}, skipping`)
    logger.error(String(error), error)
  }
}

/** A book whose files can't be moved stays in the library, and they stay where they are. */
export async function moveBookFiles(id: number, uuid: string, title: string) {
  const folder = `${dataDirectory}${carriedBookFolder(uuid, title)}/`
  const archive = `${folder}${folderName(title)}_readaloud${inBrackets(uuid)}.epub`
  await move(`${dataDirectory}books/archives/${id}.epub`, archive, 'archive')
  await move(`${dataDirectory}books/extracted/${id}/`, `${folder}extracted/readaloud/`, 'extracted book')
}
