import { sql } from 'kysely'
import { logger } from '#app/core/logging/logger.ts'
import { getBookServerFields } from '#app/database/books/lookups.ts'
import { db } from '#app/database/handles.ts'
import { readRow } from '#app/database/read-row.ts'
import { findServer } from '#app/database/servers/servers.ts'
import { markServerNeedsReauth } from '#app/features/library/slice.ts'
import { rehostPlexUrl } from '#app/lib/addresses/rehost-plex-url.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { failureCodeOf } from '#app/lib/errors/failure-code.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'
import { RECHECK_TIMEOUT_MS, type StreamOpening, type StreamRequest } from '#app/services/providers.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { findPlexClient, type PlexClient } from './account/client.ts'
import type { PlexChapter } from './account/records.ts'
import { askPlexServer } from './account/session.ts'
import { PlexAuthenticationError } from './account/transport.ts'
import { requestAlbum } from './book-import.ts'
import { inPlayOrder, synthesizePlexManifest, tocWithChapters } from './manifest.ts'

export type PlexBook = { bookUuid: string; ratingKey: string; client: PlexClient }

/** Returns null for a book of another source, and for a server without a token. */
export async function findPlexBook(bookUuid: string): Promise<PlexBook | null> {
  const book = await getBookServerFields(bookUuid)
  const server = book?.serverUuid ? await findServer(book.serverUuid) : undefined
  const client = await findPlexClient(server)
  return client && book?.serverBookUuid ? { bookUuid, ratingKey: book.serverBookUuid, client } : null
}

export const readAudiobookRow = (bookUuid: string) =>
  readRow('audiobook', { bookUuid }, 'manifest', 'chaptersSyncedAt', 'downloadStatus')

/** Replaces only the manifest that was read, because a download that has finished since has stored its own. */
async function updateRow(
  bookUuid: string,
  read: AudiobookManifest | null | undefined,
  changes: { manifest?: string; chaptersSyncedAt: number | null },
): Promise<boolean> {
  const { numUpdatedRows } = await db
    .updateTable('audiobook')
    .set(changes)
    .where('bookUuid', '=', bookUuid)
    .where(sql<boolean>`manifest ->> '$.readingOrder[0].href' is ${read?.readingOrder?.[0]?.href ?? null}`)
    .executeTakeFirst()
  return numUpdatedRows > 0
}

/**
 * Returns the stored manifest. Builds and stores it first when there is none, with `anew` also for a stream, whose files
 * can have new addresses on the server.
 */
export async function ensurePlexManifest(
  { client, ...book }: PlexBook,
  { anew = false } = {},
): Promise<AudiobookManifest> {
  const { bookUuid, ratingKey } = book
  const { manifest: stored, downloadStatus } = (await readAudiobookRow(bookUuid)) ?? {}
  if (stored?.readingOrder?.length && (!anew || downloadStatus === 'DOWNLOADED')) return stored
  logger.warn(`[Plex Chapters] building the manifest of ${ratingKey}`)
  const [tracks, album] = await Promise.all([client.getAlbumTracks(ratingKey), requestAlbum(client, book)])
  if (!tracks.length) throw new Error(`Plex album ${ratingKey} has no tracks`)
  const manifest = synthesizePlexManifest(album, tracks, client.baseUrl)
  await updateRow(bookUuid, stored, { manifest: JSON.stringify(manifest), chaptersSyncedAt: null })
  logger.warn(`[Plex Chapters] manifest built and saved (${tracks.length} tracks)`)
  return manifest
}

/** Returns null when no track has chapter marks. */
async function withChapterMarks({ client, ratingKey }: PlexBook, manifest: AudiobookManifest) {
  let { readingOrder = [] } = manifest
  if (!readingOrder.some((item) => item.ratingKey)) {
    logger.warn(`[Plex Chapters] fallback: fetching album tracks for ${ratingKey}`)
    const tracks = inPlayOrder(await client.getAlbumTracks(ratingKey))
    readingOrder = readingOrder.map((item, at) => ({ ...item, ratingKey: tracks[at]?.ratingKey }))
  }
  const marks = new Map<string, PlexChapter[]>()
  for (const { ratingKey: key } of readingOrder) {
    const chapters = key && (await client.getMetadata(key)).Chapter
    if (key && chapters && chapters.length) marks.set(key, chapters)
  }
  return marks.size ? { ...manifest, readingOrder, toc: tocWithChapters(readingOrder, marks) } : null
}

async function pullChapters(bookUuid: string, force: boolean): Promise<boolean> {
  const book = await findPlexBook(bookUuid)
  const row = await readAudiobookRow(bookUuid)
  if (!book || (!force && row?.manifest && row.chaptersSyncedAt)) return false
  const manifest = await ensurePlexManifest(book, { anew: force })
  const { toc = [], readingOrder = [] } = manifest
  const hasMarks = toc.length > readingOrder.length && (toc[0]?.href.indexOf('#t=') ?? 0) > 0
  const rebuilt = hasMarks && !force ? null : await withChapterMarks(book, manifest)
  const written = await updateRow(bookUuid, manifest, {
    chaptersSyncedAt: Date.now(),
    ...(rebuilt && { manifest: JSON.stringify(rebuilt) }),
  })
  if (rebuilt) logger.warn(`[Plex Chapters] rebuilt TOC: ${rebuilt.toc.length} entries`)
  return written && !!rebuilt
}

/** Reads the chapter marks, once per book, because Plex sends them only track by track. Never rejects. */
export const queryPlexChapters = (bookUuid: string, force = false): Promise<boolean> =>
  pullChapters(bookUuid, force).catch((error: unknown) => {
    logger.warn(`[Plex Chapters] error: ${syncErrorMessage(error)}`)
    return false
  })

/** The stored hrefs are kept, so that chapters and saved positions still match after the server has moved. */
export async function openPlexStream(
  { server, book }: StreamRequest,
  dispatch: AppDispatch,
): Promise<StreamOpening> {
  if (!book.serverBookUuid) return { status: 'unavailable' }
  const client = await findPlexClient(server)
  if (!client) return { status: 'signedOut' }
  const trackUri = (href: string) => rehostPlexUrl(href, client.baseUrl) ?? href
  const album = { bookUuid: book.uuid, ratingKey: book.serverBookUuid }
  const stored = book.audiobook?.manifest
  try {
    if (stored?.readingOrder?.length) {
      const limit = AbortSignal.timeout(RECHECK_TIMEOUT_MS)
      // After a restored backup, the stored addresses can be those of another album. The token may have expired, too
      const recheck = askPlexServer(server, (current) => requestAlbum(current, album), limit)
      await dispatch(recheck).catch((error: unknown) => {
        if (failureCodeOf(error) !== 'unreachable') throw error
      })
      return { status: 'ready', manifest: stored, trackUri }
    }
    const manifest = await dispatch(
      askPlexServer(server, (current) => ensurePlexManifest({ ...album, client: current })),
    )
    // A book with a single file is nearly always an M4B, whose chapters need one more request
    const hasMarks = manifest.readingOrder?.length === 1 && (await queryPlexChapters(book.uuid))
    const rebuilt = hasMarks ? (await readAudiobookRow(book.uuid))?.manifest : null
    return { status: 'ready', manifest: rebuilt ?? manifest, updated: true, trackUri }
  } catch (error) {
    if (!(error instanceof PlexAuthenticationError)) throw error
    dispatch(markServerNeedsReauth(server.uuid))
    return { status: 'signedOut' }
  }
}
