import { isEqual } from 'es-toolkit/predicate'
import { type EntryBook, getBook } from '#app/database/entries/entry-books.ts'
import { db } from '#app/database/handles.ts'
import { readRow } from '#app/database/read-row.ts'
import { getServer, type Server } from '#app/database/servers/servers.ts'
import { failureCodeOf } from '#app/lib/errors/failure-code.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'
import { RECHECK_TIMEOUT_MS, type StreamOpening, type StreamRequest } from '#app/services/providers.ts'
import { findAbsAuth } from './auth.ts'
import { absGetItem, absStatusOf, requireFiles } from './client.ts'
import {
  absDownloadedManifest,
  absStreamingManifest,
  absTocMatchesReadingOrder,
  sortedAbsAudioFiles,
} from './manifest.ts'
import { ensureAbsPodcastManifest } from './podcast-sync.ts'
import type { AbsItem } from './records.ts'
import { absStreamUrl, storedBaseUrl } from './urls.ts'

const NO_AUDIO = {
  status: 'failed',
  cause: 'stream-missing',
  message: 'This book has no audio on your Audiobookshelf server.',
} as const

export const absItemIdOf = (book: Pick<EntryBook, 'opdsEntryId' | 'serverBookUuid'>): string | null =>
  book.opdsEntryId ?? book.serverBookUuid

const stampChapters = (bookUuid: string) =>
  db.updateTable('audiobook').set({ chaptersSyncedAt: Date.now() }).where('bookUuid', '=', bookUuid).execute()

/** Stores a manifest unless a download has just finished and stored its own. */
async function storeManifest(bookUuid: string, manifest: AudiobookManifest, { local }: { local: boolean }) {
  const { numUpdatedRows } = await db
    .updateTable('audiobook')
    .set({ manifest: JSON.stringify(manifest), chaptersSyncedAt: Date.now() })
    .where('bookUuid', '=', bookUuid)
    .where((is) =>
      local
        ? is('downloadStatus', '=', 'DOWNLOADED')
        : is.or([is('downloadStatus', 'not in', ['DOWNLOADED', 'DOWNLOADING']), is('manifest', 'is', null)]),
    )
    .executeTakeFirst()
  return numUpdatedRows > 0
}

const hrefsOf = (manifest: AudiobookManifest | null) => manifest?.readingOrder?.map(({ href }) => href)

/**
 * The hrefs keep the address with which they were first stored, so that saved positions still match after the server
 * has moved.
 */
const streamingManifest = (item: AbsItem, stored: AudiobookManifest | null | undefined, baseUrl: string) =>
  absStreamingManifest(item, storedBaseUrl(stored?.readingOrder?.[0]?.href) ?? baseUrl)

/** Stores the tracks and chapters of a book, or the episodes of a show. Returns whether they are new. */
export async function synthesizeAbsManifest(bookUuid: string, force: boolean): Promise<boolean> {
  const book = await getBook(bookUuid)
  if (!book?.serverUuid) return false
  const server = await getServer(book.serverUuid)
  const itemId = absItemIdOf(book)
  const auth = server.provider === 'audiobookshelf_manual' && (await findAbsAuth(server))
  if (!itemId || !auth) return false
  if (book.podcast) return !!(await ensureAbsPodcastManifest(bookUuid, { ...auth, itemId, force })) && force

  const row = await readRow('audiobook', { bookUuid }, 'chaptersSyncedAt', 'downloadStatus')
  const stored = book.audiobook?.manifest ?? null
  if (!force && stored && absTocMatchesReadingOrder(stored)) {
    if (row?.chaptersSyncedAt) return false
    if ((stored.toc?.length ?? 0) > 1) {
      await stampChapters(bookUuid)
      return false
    }
  }

  const item = await absGetItem({ ...auth, itemId })
  const local = row?.downloadStatus === 'DOWNLOADED'
  const manifest = local ? absDownloadedManifest(item) : streamingManifest(item, stored, auth.baseUrl)
  // A downloaded book gets new chapters only if they belong to the files on this device
  if (manifest.readingOrder?.length && (!local || isEqual(hrefsOf(manifest), hrefsOf(stored))))
    return storeManifest(bookUuid, manifest, { local })
  await stampChapters(bookUuid)
  return false
}

/** Asks the server whenever the book is opened, because a file that was replaced there has a new address. */
export async function openAbsStream({ server, book }: StreamRequest): Promise<StreamOpening> {
  const itemId = absItemIdOf(book)
  if (!itemId) return { status: 'unavailable' }
  const auth = await findAbsAuth(server)
  if (!auth) return { status: 'signedOut' }
  const trackUri = (href: string) => absStreamUrl(href, auth.baseUrl)
  const stored = book.audiobook?.manifest
  const fallback = stored && absTocMatchesReadingOrder(stored) ? stored : null
  try {
    const timeoutMs = fallback ? RECHECK_TIMEOUT_MS : undefined
    const item = requireFiles(await absGetItem({ ...auth, itemId, timeoutMs }))
    if (!sortedAbsAudioFiles(item).length) return NO_AUDIO
    const manifest = streamingManifest(item, stored, auth.baseUrl)
    const changed = JSON.stringify(manifest) !== JSON.stringify(stored)
    const updated = changed && (await storeManifest(book.uuid, manifest, { local: false }))
    return { status: 'ready', manifest, updated, trackUri }
  } catch (error) {
    if (absStatusOf(error) === 401) return { status: 'signedOut' }
    if (fallback && ['unreachable', 'broken'].includes(failureCodeOf(error)))
      return { status: 'ready', manifest: fallback, trackUri }
    throw error
  }
}

export async function absPodcastManifest(server: Server, book: EntryBook): Promise<AudiobookManifest | null> {
  const auth = await findAbsAuth(server)
  const itemId = absItemIdOf(book)
  return auth && itemId ? ensureAbsPodcastManifest(book.uuid, { ...auth, itemId }) : null
}

export const absEpisodeAddresses =
  ({ baseUrl }: Server) =>
  (href: string): string =>
    absStreamUrl(href, baseUrl)
