import {
  getLocalBookArchiveUrl,
  getLocalBookExtractedUrl,
  getLocalBookFileUrl,
} from '#app/core/files/storage-layout.ts'
import { readRow } from '#app/database/read-row.ts'
import type { DownloadTarget } from '#app/database/storage/download-budget.ts'
import type { AudioTrack } from '#app/lib/publication/manifests.ts'
import { archives } from '#app/platform/storage/archives.ts'
import { files } from '#app/platform/storage/files.ts'

type Links = readonly ({ href?: string | null } | null | undefined)[]

/** When the check itself fails, the file counts as present: the user must not lose a download over it. */
async function isPresent(check: () => Promise<boolean>): Promise<boolean> {
  try {
    return await check()
  } catch {
    return true
  }
}
/** After a power cut, a file can be there and be empty. */
const hasContent = async (uri: string) => (await files.information(uri)).size > 0

/** Returns the first of these files of a book that isn't on the device. */
export async function findMissingFile(
  { bookUuid, format }: DownloadTarget,
  links: Links,
): Promise<string | null> {
  for (const link of links) {
    const href = link?.href
    if (!href) continue
    const uriOf = () => getLocalBookFileUrl(bookUuid, format, href)
    if (!(await isPresent(async () => (await hasContent(uriOf())) || hasContent(encodeURI(uriOf())))))
      return href
  }
  return null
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

/** Returns whether the files of a downloaded format are still on the device. */
export async function hasItsFiles(target: DownloadTarget): Promise<boolean> {
  const { bookUuid, format } = target
  const isUnpacked = () =>
    archives.isUnpacked(getLocalBookArchiveUrl(bookUuid, format), getLocalBookExtractedUrl(bookUuid, format))
  return (await isPresent(isUnpacked)) && !(await findMissingFile(target, await getTracks(target)))
}

/** First unpacks the book's archive again where some are missing. Throws when the disk has no room. */
export const recoverFiles = async (target: DownloadTarget): Promise<boolean> =>
  (await hasItsFiles(target)) || (await import('./runners/archive.ts')).unpackAgain(target)

/** Returns whether a part of a recording can still be heard. */
export async function hasSomeTracks(target: DownloadTarget): Promise<boolean> {
  for (const track of await getTracks(target)) if (!(await findMissingFile(target, [track]))) return true
  return false
}
