import { DISK_FULL_MESSAGE, isDiskFull, isUnwritable } from '#app/lib/errors/error-text.ts'
import { isAudioExtension, normalizeMimeType } from '#app/lib/files/file-extensions.ts'
import type { Protection } from '#app/lib/publication/epub-protection.ts'
import { CAN_PICK_FOLDERS, IN_BROWSER } from '#app/platform/system.ts'
import {
  extensionOfFile,
  type FileDescription,
  hasSignature,
  type ImportKind,
  sniffHeader,
} from './file-kinds.ts'

type BlockedKind = 'pdf' | 'acsm' | 'zip' | 'drm-audio'
export type UnreadableReason = BlockedKind | Protection

export class UnreadableImportError extends Error {
  override name = 'UnreadableImportError'
  readonly reason: UnreadableReason
  constructor(reason: UnreadableReason) {
    super(`Unreadable import: ${reason}`)
    this.reason = reason
  }
}

/** Some tracks of an audiobook are empty or damaged. Without them, it would only look complete. */
export class SilentTracksError extends Error {
  override name = 'SilentTracksError'
  constructor(tracks: readonly string[]) {
    super(`There is no sound in ${tracks.join(', ')}. Replace or remove it, then add the audiobook again.`)
  }
}

const blockedExtensions = new Map<string | null, BlockedKind>([
  ['.pdf', 'pdf'],
  ['.acsm', 'acsm'],
  ['.zip', 'zip'],
  // Audible, and old iTunes
  ...['.aax', '.aaxc', '.aa', '.m4p'].map((extension) => [extension, 'drm-audio'] as const),
])
const blockedMimeTypes = new Map<string, BlockedKind>([
  ['application/pdf', 'pdf'],
  ['application/x-pdf', 'pdf'],
  ['application/vnd.adobe.adept+xml', 'acsm'],
])

/** Returns why a file is refused before anything is copied. Audio is accepted with any name. */
export function blockedFileReason(file: FileDescription): BlockedKind | null {
  if (hasSignature(file.header, '%PDF')) return 'pdf'
  if (sniffHeader(file.header)?.kind === 'audio') return null
  return (
    blockedExtensions.get(extensionOfFile(file)) ??
    blockedMimeTypes.get(normalizeMimeType(file.mimeType)) ??
    null
  )
}

const failureMessages: Record<ImportKind, string> = {
  ebook: "Couldn't import that book. Check that the file is a valid EPUB.",
  audio: "Couldn't import that audiobook. Check that the files are valid audio (m4b, m4a, mp3, …).",
  unknown:
    "Lectern Voduro can't import that kind of file. Choose an EPUB book or an audiobook (m4b, m4a, mp3).",
}
export const importFailureMessage = (kind: ImportKind): string => failureMessages[kind]

/** Returns why a file that only its name describes isn't imported. */
export function refusalByName(name: string): { title: string; message: string } {
  const reason = blockedFileReason({ uri: '', name })
  if (reason) return unreadableImportAlert(reason)
  const message = /\.epub$/i.test(name)
    ? 'This EPUB is a folder. Lectern Voduro only opens EPUBs that are one file.'
    : importFailureMessage('unknown')
  return { title: 'Import failed', message }
}

/**
 * Returns why a file that couldn't be imported never can be, if its name says that it is no book. Then neither free space
 * nor unpacking it helps: comics and office documents are ZIP archives, too.
 */
export function refusalOfOtherKind(name: string): ReturnType<typeof refusalByName> | null {
  const extension = extensionOfFile({ uri: '', name })
  const mayBeBook = !extension || /^\.k?epub$/.test(extension) || isAudioExtension(extension)
  return mayBeBook ? null : refusalByName(name)
}

const drmAlert = (lock: string) => ({
  title: 'This EPUB is DRM-protected',
  message: `${lock} Lectern only opens DRM-free EPUBs and never removes DRM. If the store offers a DRM-free download of this edition, import that file instead.`,
})

export function unreadableImportAlert(reason: UnreadableReason) {
  return {
    pdf: {
      title: "PDFs aren't supported",
      message: "Lectern Voduro can't open PDF files. Choose an EPUB book or an audiobook (m4b, m4a, mp3).",
    },
    acsm: {
      title: 'This is a download ticket',
      message:
        "An ACSM file isn't the book. It only works in apps that support Adobe DRM, and Lectern doesn't. If the store offers a DRM-free EPUB, download that instead.",
    },
    zip: {
      title: 'Extract the ZIP first',
      message: CAN_PICK_FOLDERS
        ? `Lectern can't import a ZIP as one file. ${IN_BROWSER ? 'Extract it' : 'Tap it in Files to extract it'}. For an audiobook's MP3s, choose Library → + → Import a Multi-File Audiobook and pick the extracted folder.`
        : "Lectern can't import a ZIP as one file. Extract it in your Files app, then import the EPUB or a single m4b, m4a or mp3 file from it.",
    },
    'drm-audio': {
      title: 'This audiobook is DRM-protected',
      message:
        "It only plays in the store's own app, such as Audible. Lectern only opens DRM-free audiobooks and never removes DRM. If the store offers a DRM-free download, import that file instead.",
    },
    'drm-adobe': drmAlert("It's locked with Adobe DRM."),
    'drm-lcp': drmAlert("It's locked with Readium LCP, which Lectern can't open."),
    'drm-apple': drmAlert("It's an Apple Books protected copy."),
    drm: drmAlert('Its pages are encrypted.'),
  }[reason]
}

/** Returns null when the disk isn't to blame. */
export const diskFailureMessage = (error: unknown): string | null =>
  isDiskFull(error)
    ? DISK_FULL_MESSAGE
    : isUnwritable(error)
      ? "The disk with your library can't be written. Check it, then try again."
      : null
