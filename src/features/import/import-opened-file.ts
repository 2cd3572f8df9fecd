import { copyWithProgressAsync } from '#app/core/files/file-operations.ts'
import { logger } from '#app/core/logging/logger.ts'
import { decodeUriOrKeep } from '#app/lib/decode-uri.ts'
import { isDiskFull, errorText, syncErrorMessage } from '#app/lib/error-text.ts'
import { extensionOf } from '#app/lib/file-extensions.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { cacheDirectory } from '#app/platform/storage/folders.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { audioFileNameFor, importKindFor, sniffHeader } from './file-kinds.ts'
import { blockedFileReason } from './refusals.ts'
import { describe, dispatchImport } from './route-import.ts'

export function copyFailureReason(error: unknown): string {
  const text = errorText(error)
  if (/Permission Denial|SecurityException/i.test(text)) return 'no permission to read the file'
  if (isDiskFull(text)) return 'no space left'
  return /FileNotFound|ENOENT|No such file/.test(text) ? 'file not found' : 'copy failed'
}

/** The system may hand over a path that is percent-encoded up to three times. */
export function fileUrlOf(opened: string): string {
  const path = decodeUriOrKeep(
    decodeUriOrKeep(decodeUriOrKeep(opened.replace(/^[a-z][a-z\d+.-]*:\/\//i, ''))),
  )
  return `file://${encodeURI(path.startsWith('/') ? path : `/${path}`).replace(/[?#]/g, encodeURIComponent)}`
}

type Callbacks = {
  onName: (name: string | null) => void
  onProgress: (fraction: number) => void
  onAdding: () => void
  /** The file is no book: the screen gives way to this route. */
  onLeave: (route: string) => void
}

/** Returns where to go next, or null when the ZIP is no backup. */
async function openAsBackup(url: string): Promise<string | null> {
  try {
    return await (await import('#app/features/backup/import-backup.ts')).adoptOpenedBackup(url)
  } catch (error) {
    logger.warn("[import-file] opened backup couldn't be adopted")
    void showAlert("Couldn't Open Backup", syncErrorMessage(error))
    return '/'
  }
}

/** Imports a content URL or a path through a copy in the cache: the right to read the original can end at any time. */
export async function importOpenedFile(
  opened: string,
  dispatch: AppDispatch,
  { onName, onProgress, onAdding, onLeave }: Callbacks,
): Promise<void> {
  let url = /^content:\/\//i.test(opened) ? opened : fileUrlOf(opened)
  let moveSource = url.startsWith('file:') && url.includes('/tmp/DropStaging/')
  const file = await describe({ url })
  const kind = importKindFor(file)
  onName(file.name ?? null)
  logger.info('[import-file] content file', { kind, sniffed: sniffHeader(file.header) !== null })

  if (kind !== 'unknown' && !moveSource && !blockedFileReason(file)) {
    const extension = kind === 'ebook' ? '.epub' : (extensionOf(audioFileNameFor(file)) ?? '.m4a')
    const copy = `${cacheDirectory}openwith-${Date.now()}${extension}`
    try {
      await copyWithProgressAsync({ from: url, to: copy, onProgress })
      url = copy
      moveSource = true
    } catch (error) {
      logger.warn(`[import-file] cache staging failed, importing in place: ${copyFailureReason(error)}`)
    }
  }
  onAdding()
  const route = /\.zip$/i.test(file.name ?? url) && (await openAsBackup(url))
  if (route) return onLeave(route)
  dispatchImport(dispatch, file, { url, source: 'linking', moveSource })
}
