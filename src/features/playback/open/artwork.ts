import { compact } from 'es-toolkit/array'
import { bookOrbitCoverUrl, COVER_WIDTH_MAX, getCoverUrl, isWebAddress } from '#app/core/cover-addresses.ts'
import {
  getLocalAudioBookCoverUrl,
  getLocalBookCoverUrl,
  storedPath,
} from '#app/core/files/storage-layout.ts'
import { logger } from '#app/core/logging/logger.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { Server } from '#app/database/servers/servers.ts'
import { replaceCover } from '#app/database/storage/book-files.ts'
import { coverAuthHeaders, readCoverAuth } from '#app/features/covers/credentials.ts'
import { entryCoverBooks } from '#app/features/covers/entry-formats.ts'
import type { AudioFormat } from '#app/features/playback/track-records.ts'
import { rehostPlexUrl } from '#app/lib/addresses/rehost-plex-url.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { cachedFile, prefetch } from '#app/platform/display/images.ts'
import { downloadAsync } from '#app/platform/downloads.ts'
import { files } from '#app/platform/storage/files.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'

const inDataDirectory = (path: string) => (path.startsWith('file:') ? path : dataDirectory + path)

async function findCover(book: EntryBook, serverCoverUrl: string | null): Promise<string | null> {
  const shown = entryCoverBooks(book).audio.audiobookCoverLocalPath ?? book.audiobookCoverLocalPath
  const held = [
    shown && inDataDirectory(shown),
    getLocalAudioBookCoverUrl(book.uuid),
    book.ebookCoverLocalPath && inDataDirectory(book.ebookCoverLocalPath),
    getLocalBookCoverUrl(book.uuid),
  ]
  for (const uri of compact(held)) if (await files.exists(uri).catch(() => false)) return uri
  const stored = book.audiobookCoverLocalPath ?? book.audiobookCoverUrl
  if (stored && !isWebAddress(stored)) return inDataDirectory(stored)
  // With the same address as on the screens, because an old server refuses the display size
  if (stored) return bookOrbitCoverUrl(stored, COVER_WIDTH_MAX) ?? stored
  return (serverCoverUrl && (await cachedFile(serverCoverUrl))) || null
}

/** Keeps a web cover beside the book's files, so that later opens have it offline. */
async function backfillCover(
  bookUuid: string,
  format: AudioFormat,
  url: string,
  headers?: Record<string, string>,
) {
  const isAudiobook = format === 'audiobook'
  const target = isAudiobook ? getLocalAudioBookCoverUrl(bookUuid) : getLocalBookCoverUrl(bookUuid)
  if (!(await files.exists(target.slice(0, target.lastIndexOf('/') + 1)))) return
  const { status } = await downloadAsync(url, target, { headers, namedBy: '' })
  // Otherwise an error page would count as the cover
  if (status < 200 || status >= 300) return files.deleteAsync(target, { idempotent: true })
  const column = isAudiobook ? 'audiobookCoverLocalPath' : 'ebookCoverLocalPath'
  await replaceCover(bookUuid, column, null, target)
  logger.info(`[ST-Artwork] backfilled local cover: ${storedPath(target)}`)
}

/** Puts the cover into the image cache: the media controls request it without a login. */
async function fetchWebCover({ uuid, serverUuid }: EntryBook, format: AudioFormat, url: string) {
  const headers = coverAuthHeaders(url, serverUuid ? await readCoverAuth(serverUuid) : null)
  await Promise.all([prefetch([url], headers), backfillCover(uuid, format, url, headers)])
}

/** The picture for the system's media controls. */
export async function resolveArtwork(
  book: EntryBook,
  format: AudioFormat,
  server: Server | null,
): Promise<string | null> {
  const serverCoverUrl =
    server && book.serverBookUuid
      ? getCoverUrl(server.baseUrl, book.serverBookUuid, { height: 232, width: 232, audio: true })
      : null
  const coverUri = rehostPlexUrl(await findCover(book, serverCoverUrl), server?.baseUrl)
  logger.warn(
    `[ST-Artwork] generateTracks coverUri=${coverUri}, audiobookCoverUrl=${book.audiobookCoverUrl}, serverCoverUrl=${serverCoverUrl}`,
  )
  if (coverUri && isWebAddress(coverUri))
    fetchWebCover(book, format, coverUri).catch((error: unknown) =>
      logger.warn(`[ST-Artwork] cover backfill failed: ${errorText(error)}`),
    )
  return coverUri
}
