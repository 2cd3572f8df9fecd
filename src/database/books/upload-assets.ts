import { createArchive } from '#app/core/files/archives.ts'
import { getLocalBookArchiveUrl, getLocalBookExtractedUrl } from '#app/core/files/storage-layout.ts'
import { logger } from '#app/core/logging/logger.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { getAudioMimeType, isAudioFile } from '#app/lib/files/file-extensions.ts'
import { files } from '#app/platform/storage/files.ts'

export type UploadAsset = { uri: string; name: string; mimeType: string; size: number }

/** 0 when there is no such file. */
const sizeOf = async (uri: string) => (await files.information(uri)).size
const list = async (folder: string) => ((await files.exists(folder)) ? files.list(folder) : null)

async function archiveAsset(bookUuid: string, format: BookFormat): Promise<UploadAsset | null> {
  const uri = getLocalBookArchiveUrl(bookUuid, format)
  const size = await sizeOf(uri)
  return size > 0 ? { uri, name: `${bookUuid}.epub`, mimeType: 'application/epub+zip', size } : null
}
async function epubAsset(bookUuid: string, format: BookFormat): Promise<UploadAsset> {
  const kept = await archiveAsset(bookUuid, format)
  if (kept) {
    logger.warn(`[getBookUploadAssets] epub archive: ${bookUuid}.epub (${kept.size} bytes)`)
    return kept
  }
  const folder = getLocalBookExtractedUrl(bookUuid, format)
  const names = await list(folder)
  if (!names) throw new Error(`No archive or extracted files found for ${bookUuid} (${format}).`)
  if (!names.length) throw new Error(`Extracted directory is empty for ${bookUuid} (${format}).`)
  logger.warn(
    `[getBookUploadAssets] no archive for ${bookUuid} (${format}), creating from ${names.length} extracted files`,
  )
  await createArchive(folder, getLocalBookArchiveUrl(bookUuid, format))
  const made = await archiveAsset(bookUuid, format)
  if (!made) throw new Error(`Failed to create archive for ${bookUuid} (${format}).`)
  return made
}

async function audioAssets(bookUuid: string): Promise<UploadAsset[]> {
  const folder = getLocalBookExtractedUrl(bookUuid, 'audiobook')
  const names = await list(folder)
  if (!names) throw new Error(`No extracted audiobook files found for ${bookUuid}.`)
  // "._" marks files in which macOS notes something about others
  const tracks = names.filter((name) => !name.startsWith('._') && isAudioFile(name))
  if (!tracks.length) throw new Error(`No audio files found in extracted directory for ${bookUuid}.`)
  logger.warn(`[getBookUploadAssets] audiobook ${bookUuid}: ${tracks.length} audio file(s)`)
  const assets = await Promise.all(
    tracks.map(async (name) => {
      const uri = folder + name
      return { uri, name, mimeType: getAudioMimeType(name), size: await sizeOf(uri) }
    }),
  )
  const filled = assets.filter(({ size }) => size > 0)
  if (!filled.length) throw new Error(`All audio files are empty for ${bookUuid}.`)
  return filled
}

/** The files that give a server this format of a book. */
export const getBookUploadAssets = async (bookUuid: string, format: BookFormat): Promise<UploadAsset[]> =>
  format === 'audiobook' ? audioAssets(bookUuid) : [await epubAsset(bookUuid, format)]
