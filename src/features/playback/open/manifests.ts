import { readAudiobookManifest } from '#app/core/files/archives.ts'
import { getLocalBookExtractedUrl } from '#app/core/files/storage-layout.ts'
import { buildAudiobookManifest, getOverlayAudioStarts } from '#app/core/native/native-player.ts'
import { getOverlayClipsForBook } from '#app/database/books/opened-contents.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { AudioFormat } from '#app/features/playback/track-records.ts'
import { findMovedServer } from '#app/features/sources/health/moved-server.ts'
import { askForBook } from '#app/features/sources/moved-book.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { failureCodeOf } from '#app/lib/errors/failure-code.ts'
import { buildReadaloudAudioToc, hasPlayableReadingOrder } from '#app/lib/publication/audio-toc.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'
import { loadProvider, type StreamOpening, type StreamRequest } from '#app/services/providers.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { ensurePublicationOpen, openLog, storedAudioManifest } from './open-context.ts'
import { storeAudioManifest } from './queries.ts'

/** A source without `openStream` plays its stored manifest. */
async function askSource(request: StreamRequest, dispatch: AppDispatch): Promise<StreamOpening> {
  const { server, book, format } = request
  const provider = await loadProvider(server.provider)
  const stored = storedAudioManifest(book, format)
  if (format === 'audiobook' && book.podcast) {
    const manifest = stored ?? (await provider?.podcastManifest?.(server, book))
    return manifest ? { status: 'ready', manifest, updated: !stored } : { status: 'unavailable' }
  }
  if (provider?.openStream) return provider.openStream(request, dispatch)
  return stored ? { status: 'ready', manifest: stored } : { status: 'unavailable' }
}

/** Asks at another address of the server if necessary. */
async function askReachableSource(request: StreamRequest, dispatch: AppDispatch): Promise<StreamOpening> {
  const opening = askSource(request, dispatch)
  const isUnreachable = await opening.then(
    ({ status }) => status === 'unreachable',
    (error: unknown) => failureCodeOf(error) === 'unreachable',
  )
  const server = isUnreachable && (await findMovedServer(request.server, dispatch))
  return server ? askSource({ ...request, server }, dispatch) : opening
}

/** Asks the book's source for something to stream, wherever the book is now. */
export async function openStream(request: StreamRequest, dispatch: AppDispatch): Promise<StreamOpening> {
  const { server, book } = request
  try {
    return await askForBook(
      { server, book },
      (found) => askReachableSource({ ...request, book: found }, dispatch),
      dispatch,
    )
  } catch (error) {
    if (!['gone', 'refused'].includes(failureCodeOf(error))) throw error
    return { status: 'failed', cause: 'stream-missing', message: syncErrorMessage(error) }
  }
}

async function readManifestFromFiles(bookUuid: string, format: AudioFormat): Promise<AudiobookManifest> {
  const folder = getLocalBookExtractedUrl(bookUuid, format)
  if (format === 'audiobook') return readAudiobookManifest(folder)
  await ensurePublicationOpen(bookUuid, format)
  return buildAudiobookManifest(bookUuid, folder)
}

/** Rebuilds and stores the manifest of a downloaded book from its files. Returns null when they list no audio. */
export async function repairPersistedManifest(
  book: EntryBook,
  format: AudioFormat,
): Promise<AudiobookManifest | null> {
  const manifest = await readManifestFromFiles(book.uuid, format)
  if (!hasPlayableReadingOrder(manifest)) return null
  await storeAudioManifest(book.uuid, format, manifest)
  return manifest
}

/** Adds the text's chapter titles to a readaloud's audio. Returns the manifest when it stored a new one. */
export async function backfillReadaloudToc({
  uuid,
  readaloud,
}: EntryBook): Promise<AudiobookManifest | null> {
  const audio = readaloud?.audioManifest
  const epubToc = readaloud?.epubManifest?.toc
  if (!audio || audio.toc?.length || !epubToc?.length) return null
  const { starts } = await getOverlayAudioStarts(uuid)
  const clips = starts.length ? starts : await getOverlayClipsForBook(uuid)
  const toc = buildReadaloudAudioToc(audio.readingOrder, epubToc, clips)
  if (!toc.length) return null
  const manifest = { ...audio, toc }
  await storeAudioManifest(uuid, 'readaloud', manifest)
  openLog.info('backfilled readaloud audio toc', { bookUuid: uuid, entries: toc.length })
  return manifest
}

/** Opens the stream on first use: an open that keeps the player's session needs no network. */
export type LazyStream = () => Promise<StreamOpening>
