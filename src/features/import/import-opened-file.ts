import { logger } from '#app/core/logging/logger.ts'
import { findBookOfFile } from '#app/database/books/lookups.ts'
import { decodeUriOrKeep } from '#app/lib/addresses/decode-uri.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { importKindFor, sniffHeader } from './file-kinds.ts'
import { showImportedBook } from './import-outcome.ts'
import { discardFiles } from './inbox.ts'
import { describe, importActionFor } from './route-import.ts'

/** Returns the URL of an opened file. The system may pass a path that is percent-encoded up to three times. */
function fileUrlOf(opened: string): string {
  const path = decodeUriOrKeep(
    decodeUriOrKeep(decodeUriOrKeep(opened.replace(/^[a-z][a-z\d+.-]*:\/\//i, ''))),
  )
  return `file://${encodeURI(path.startsWith('/') ? path : `/${path}`).replace(/[?#]/g, encodeURIComponent)}`
}

type Callbacks = {
  onName: (name: string | null) => void
  /** Called when the file isn't a book: the screen is replaced by this route. */
  onLeave: (route: string) => void
}

/** Returns the next route, or null when the ZIP isn't a backup. */
async function openAsBackup(url: string): Promise<string | null> {
  const { adoptOpenedBackup, IncompleteZipError } = await import('#app/features/backup/import-backup.ts')
  try {
    return await adoptOpenedBackup(url)
  } catch (error) {
    logger.warn("[import-file] opened backup couldn't be adopted")
    const title = error instanceof IncompleteZipError ? 'Import failed' : "Couldn't Open Backup"
    void showAlert(title, syncErrorMessage(error))
    return '/'
  }
}

/** Imports the file that the app was opened with: a content URL or a path. */
export async function importOpenedFile(
  opened: string,
  dispatch: AppDispatch,
  { onName, onLeave }: Callbacks,
): Promise<void> {
  const url = /^content:\/\//i.test(opened) ? opened : fileUrlOf(opened)
  const owner = await findBookOfFile(decodeUriOrKeep(url))
  if (owner) return showImportedBook(dispatch, { bookUuid: owner, isRepeat: true }, 'linking')
  const file = await describe({ url })
  onName(file.name ?? null)
  logger.info('[import-file] content file', {
    kind: importKindFor(file),
    sniffed: sniffHeader(file.header) !== null,
  })
  const route = /\.zip$/i.test(file.name ?? url) && (await openAsBackup(url))
  if (!route) return void dispatch(importActionFor(file, { url, source: 'linking' }))
  await discardFiles([url])
  onLeave(route)
}
