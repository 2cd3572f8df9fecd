import { isAnyOf } from '@reduxjs/toolkit'
import { logger } from '#app/core/logging/logger.ts'
import { getBook } from '#app/database/entries/entry-books.ts'
import { getPreferences } from '#app/database/preferences.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { isStreamingNow } from '#app/database/servers/provider-facts.ts'
import type { DownloadTarget } from '#app/database/storage/download-budget.ts'
import { formatRowsOfEntry } from '#app/features/library/format-rows.ts'
import { bookOpened, playerQueued, publicationReady } from '#app/features/playback/playback-slice.ts'
import { onAction } from '#app/store/listening.ts'
import { bookDownloadEndpoints } from './endpoints.ts'

const ON_ITS_WAY: readonly unknown[] = ['DOWNLOADED', 'DOWNLOADING', 'QUEUED', 'WANTED']

/** Returns nothing unless the opened format streams. A format of a linked book is taken from the copy that provides it. */
async function formatsToDownload(bookUuid: string, opened: BookFormat): Promise<DownloadTarget[]> {
  const { downloadWhileStreaming } = await getPreferences()
  const isChosen = Object.values(downloadWhileStreaming).includes(true)
  const book = isChosen ? await getBook(bookUuid).catch(() => null) : null
  if (!book?.serverUuid) return []
  const downloaded = book[opened]?.downloadStatus === 'DOWNLOADED'
  if (!isStreamingNow({ provider: book.serverProvider, format: opened, downloaded })) return []
  return formatRowsOfEntry(book).flatMap(({ format, holderUuid, onServer }) => {
    const copy = book.sources.find((source) => source.bookUuid === holderUuid)
    const isWanted = downloadWhileStreaming[format] && onServer
    return copy && isWanted && !ON_ITS_WAY.includes(copy[`${format}DownloadStatus`])
      ? [{ bookUuid: copy.bookUuid, format }]
      : []
  })
}

/** Downloads the chosen formats of a streamed book once it plays, so that the download doesn't delay its start. */
export function startDownloadWhileStreamingListener(): void {
  const isReady = isAnyOf(publicationReady, playerQueued)
  onAction(bookOpened, async ({ payload: { bookUuid, format } }, listener) => {
    listener.cancelActiveListeners()
    // In parallel, because the book can start playing before the reads are done
    const [formats] = await Promise.all([
      formatsToDownload(bookUuid, format),
      listener.condition(
        (action, state) => isReady(action) && state.playback.currentlyPlayingBookUuid === bookUuid,
      ),
    ])
    for (const target of formats) {
      logger.info(`[downloadWhileStreaming] downloading the ${target.format} while it streams`, target)
      const { downloadBook } = bookDownloadEndpoints.endpoints
      const { error } = await listener.dispatch(downloadBook.initiate({ ...target, origin: 'auto' }))
      if (error) logger.info(`[downloadWhileStreaming] ${target.format} not downloaded`, target, error)
    }
  })
}
