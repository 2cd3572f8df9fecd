import {
  getLocalAudioBookCoverUrl,
  getLocalBookCoverUrl,
  isChosenCover,
  isNarrationPoster,
} from '#app/core/files/storage-layout.ts'
import { logger } from '#app/core/logging/logger.ts'
import { db } from '#app/database/handles.ts'
import { getServer } from '#app/database/servers/servers.ts'
import { replaceCover } from '#app/database/storage/book-files.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { cachedFile, prefetch } from '#app/platform/display/images.ts'
import { files } from '#app/platform/storage/files.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'
import { bookCoverArt } from './cover-art.ts'
import { coverAuthHeaders, readCoverAuth } from './credentials.ts'

const COVERS = [
  { kind: 'ebook', column: 'ebookCoverLocalPath', pathOf: getLocalBookCoverUrl },
  { kind: 'audio', column: 'audiobookCoverLocalPath', pathOf: getLocalAudioBookCoverUrl },
] as const

const isFromServer = (path: string): boolean => !isChosenCover(path) && !isNarrationPoster(path)

const outdatedOf = (serverUuid: string) =>
  db
    .selectFrom('book')
    .select(['uuid', 'serverBookUuid', 'serverUpdatedAt', 'ebookCoverUrl', 'audiobookCoverUrl'])
    .select(['ebookCoverLocalPath', 'audiobookCoverLocalPath'])
    .where('serverUuid', '=', serverUuid)
    .where('coversOutdated', '=', 'true')
    .execute()

/**
 * Replaces the covers on this device that their server has changed since. Those that the user chose stay. What can't be
 * fetched now is fetched after the next sync.
 */
export async function renewCovers(serverUuid: string): Promise<void> {
  const outdated = await outdatedOf(serverUuid)
  if (!outdated.length) return
  const { baseUrl, provider: serverProvider } = await getServer(serverUuid)
  const auth = await readCoverAuth(serverUuid).catch(() => null)

  async function renew(book: (typeof outdated)[number], { kind, column, pathOf }: (typeof COVERS)[number]) {
    const held = book[column]
    if (!held || !isFromServer(held)) return
    const onServer = { ...book, serverProvider, ebookCoverLocalPath: null, audiobookCoverLocalPath: null }
    const [address] = bookCoverArt({ book: onServer, kind, baseUrl, dataDirectory, pixelRatio: 1 }).sources
    if (!address) return
    await prefetch([address], coverAuthHeaders(address, auth))
    const from = await cachedFile(address)
    if (!from) throw new Error(`no picture at ${address}`)
    // With a new name, because pages show the file that they have loaded
    const to = pathOf(book.uuid, `.${Date.now().toString(36)}.jpg`)
    await files.copyAsync({ from, to })
    await replaceCover(book.uuid, column, held, to)
    // A cover among the book's own files belongs to them
    if (!held.includes('/extracted/')) await files.deleteAsync(dataDirectory + held, { idempotent: true })
  }

  for (const book of outdated)
    try {
      for (const cover of COVERS) await renew(book, cover)
      await db.updateTable('book').set({ coversOutdated: 'false' }).where('uuid', '=', book.uuid).execute()
    } catch (error) {
      logger.warn(`[covers] could not renew the cover of ${book.uuid}: ${errorText(error)}`)
    }
}
