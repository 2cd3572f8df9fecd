import {
  getLocalBookArchiveUrl,
  getLocalBookExtractedUrl,
  getLocalBookFileUrl,
} from '#app/core/files/storage-layout.ts'
import { logger } from '#app/core/logging/logger.ts'
import { readRow } from '#app/database/read-row.ts'
import type { DownloadTarget } from '#app/database/storage/download-budget.ts'
import type { AudioTrack } from '#app/lib/publication/manifests.ts'
import { archives } from '#app/platform/storage/archives.ts'
import { files } from '#app/platform/storage/files.ts'

type FileChecks = {
  containerExists?: () => Promise<boolean>
  fileExists: (uri: string) => Promise<boolean>
  localUriFor: (href: string) => string
}

/** When the check itself fails, the file counts as present: the user must not lose a download over it. */
async function isPresent(check: () => Promise<boolean>): Promise<boolean> {
  try {
    return await check()
  } catch {
    return true
  }
}

/** Returns whether the files of a downloaded format are still on the device. */
export async function verifyDownloadedFiles(
  hrefs: readonly (string | null | undefined)[],
  { containerExists, fileExists, localUriFor }: FileChecks,
): Promise<{ intact: boolean; firstMissingHref: string | null; checked: number }> {
  if (containerExists && !(await isPresent(containerExists)))
    return { intact: false, firstMissingHref: null, checked: 1 }
  let checked = 0
  for (const href of hrefs) {
    if (!href) continue
    checked++
    if (!(await isPresent(async () => fileExists(localUriFor(href)))))
      return { intact: false, firstMissingHref: href, checked }
  }
  return { intact: true, firstMissingHref: null, checked }
}

/** After a power cut, a file can be there and be empty. */
const hasContent = async (uri: string) => (await files.information(uri)).size > 0
const checksOf = ({ bookUuid, format }: DownloadTarget): FileChecks => ({
  localUriFor: (href) => getLocalBookFileUrl(bookUuid, format, href),
  fileExists: async (uri) => (await hasContent(uri)) || hasContent(encodeURI(uri)),
})

/** Returns the first of these files of a book that isn't on the device. */
export async function findMissingFile(
  target: DownloadTarget,
  links: readonly ({ href?: string | null } | null | undefined)[],
): Promise<string | null> {
  const hrefs = links.map((link) => link?.href)
  return (await verifyDownloadedFiles(hrefs, checksOf(target))).firstMissingHref
}

/** Returns the audio files that belong to a format. */
export async function getTracks({ bookUuid, format }: DownloadTarget): Promise<AudioTrack[]> {
  if (format === 'ebook') return []
  const manifest =
    format === 'audiobook'
      ? (await readRow('audiobook', { bookUuid }, 'manifest'))?.manifest
      : (await readRow('readaloud', { bookUuid }, 'audioManifest'))?.audioManifest
  return manifest?.readingOrder ?? []
}

export async function hasItsFiles(target: DownloadTarget): Promise<boolean> {
  const { bookUuid, format } = target
  const { intact, firstMissingHref, checked } = await verifyDownloadedFiles(
    (await getTracks(target)).map((track) => track?.href),
    {
      ...checksOf(target),
      containerExists: () =>
        archives.isUnpacked(
          getLocalBookArchiveUrl(bookUuid, format),
          getLocalBookExtractedUrl(bookUuid, format),
        ),
    },
  )
  if (!intact) logger.warn('[downloads] a download lacks files', { ...target, firstMissingHref, checked })
  return intact
}

/** First unpacks the book's archive again where some are missing. Throws when the disk has no room. */
export const recoverFiles = async (target: DownloadTarget): Promise<boolean> =>
  (await hasItsFiles(target)) || (await import('./runners/archive.ts')).unpackAgain(target)

/** Returns whether a part of a recording can still be heard. */
export async function hasSomeTracks(target: DownloadTarget): Promise<boolean> {
  for (const track of await getTracks(target)) if (!(await findMissingFile(target, [track]))) return true
  return false
}
