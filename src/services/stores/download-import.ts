import { sanitizeForFilename } from '#app/core/files/storage-layout.ts'
import { logger } from '#app/core/logging/logger.ts'
import { importKindFor, withoutExtension } from '#app/features/import/file-kinds.ts'
import {
  blockedFileReason,
  diskFailureMessage,
  unreadableImportAlert,
  type UnreadableReason,
} from '#app/features/import/refusals.ts'
import { importActionFor } from '#app/features/import/route-import.ts'
import {
  extensionOf,
  extensionOfAudioType,
  isAudioExtension,
  lastSegmentOf,
  normalizeMimeType,
} from '#app/lib/files/file-extensions.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { files } from '#app/platform/storage/files.ts'
import { IN_BROWSER } from '#app/platform/system.ts'
import type { AppDispatch } from '#app/store/types.ts'

export type DownloadedFile = {
  uri: string
  mimeType?: string | null
  suggestedName?: string | null
  size: number
}
export type DownloadOutcome =
  | { kind: 'refused' | 'failed'; title: string; message: string }
  | { kind: 'cancelled' }
  | { kind: 'imported'; as: 'ebook' | 'audio' }

const MIME_TYPES = {
  '.epub': ['application/epub+zip', 'image/epub'],
  // Stores sell audiobooks, not music
  '.m4b': ['audio/mp4'],
  '.pdf': ['application/pdf'],
  '.zip': ['application/zip', 'application/x-zip-compressed'],
  '.acsm': ['application/vnd.adobe.adept+xml'],
}
const REFUSALS = {
  zip: {
    title: 'This download is a ZIP',
    message: `Lectern imports one file per book. Choose the store's EPUB or M4B download instead. A ZIP of MP3s can still be extracted${IN_BROWSER ? '' : ' in Files'} and imported with Library → + → Import a Multi-File Audiobook.`,
  },
  unknown: {
    title: "Lectern can't import this file",
    message:
      "Lectern Voduro imports DRM-free EPUB books and audiobooks (m4b, m4a, mp3). Look for one of those downloads on the store's page.",
  },
}

const refused = (reason: UnreadableReason | 'unknown'): DownloadOutcome => ({
  kind: 'refused',
  ...(reason === 'zip' || reason === 'unknown' ? REFUSALS[reason] : unreadableImportAlert(reason)),
})
const failed = (message: string): DownloadOutcome => ({
  kind: 'failed',
  title: "Download didn't import",
  message,
})

/** Returns whether this is a web page, which a site sends instead of the file when the user isn't signed in. */
export const isWebPageType = (mimeType: string | null | undefined): boolean =>
  ['text/html', 'application/json'].includes(normalizeMimeType(mimeType))

const ifKnown = (extension: string | null) =>
  extension && (extension in MIME_TYPES || extension === '.cbz' || isAudioExtension(extension))
    ? extension
    : null

export function downloadNameFor({
  suggestedName,
  mimeType,
  url,
}: Pick<DownloadedFile, 'suggestedName' | 'mimeType'> & { url: string }): string {
  const suggested = suggestedName?.trim()
  // In a file's name, these two characters don't end anything
  const own = extensionOf(suggested?.replace(/[?#]/g, '_'))
  const ofLink = extensionOf(url)
  const ofType =
    Object.entries(MIME_TYPES).find(([, types]) => types.includes(normalizeMimeType(mimeType)))?.[0] ??
    extensionOfAudioType(mimeType)
  const name = suggested || lastSegmentOf(url)
  const base = (suggested ? own : ofLink) ? withoutExtension(name) : name
  return sanitizeForFilename(base, 'Download') + (ifKnown(own) ?? ofType ?? ifKnown(ofLink) ?? own ?? '')
}

async function importDownloadedFile(
  file: DownloadedFile,
  id: string,
  url: string,
  dispatch: AppDispatch,
): Promise<DownloadOutcome> {
  if (isWebPageType(file.mimeType))
    return failed(
      "The store sent a web page instead of a file. You may need to sign in on the store's page first, then tap the download again.",
    )
  const name = downloadNameFor({ ...file, url })
  const description = { uri: name, name, mimeType: file.mimeType, size: file.size }
  const kind = importKindFor(description)
  const reason = blockedFileReason(description)
  if (reason || kind === 'unknown') return refused(reason ?? 'unknown')

  const uri = new URL(encodeURIComponent(`${id}-${name}`), file.uri).href
  try {
    await files.moveAsync({ from: file.uri, to: uri })
  } catch (error) {
    logger.warn('[storefront] could not name the download', String(error))
    return failed(diskFailureMessage(error) ?? "Lectern couldn't save the download. Try again.")
  }
  dispatch(importActionFor({ ...description, uri }, { url: uri, source: 'explicit' }))
  return { kind: 'imported', as: kind }
}

/** Downloads a file with `download` and imports it. Deletes a refused file. */
export async function importBrowserDownload(
  { id, url }: { id: string; url: string },
  download: () => Promise<DownloadedFile>,
  dispatch: AppDispatch,
): Promise<DownloadOutcome> {
  const reason = blockedFileReason({ uri: url })
  if (reason) return refused(reason)
  let file: DownloadedFile
  try {
    file = await download()
  } catch (error) {
    const code = isRecord(error) ? error.code : undefined
    if (code === 'ERR_BROWSER_DOWNLOAD_CANCELLED') return { kind: 'cancelled' }
    logger.warn('[storefront] browser download failed', code)
    return failed(
      diskFailureMessage(error) ??
        "The download didn't finish. Check your connection and try the store's download link again.",
    )
  }
  const outcome = await importDownloadedFile(file, id, url, dispatch)
  if (outcome.kind !== 'imported') await files.deleteAsync(file.uri, { idempotent: true })
  return outcome
}
