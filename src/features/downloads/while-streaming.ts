import { isAnyOf } from '@reduxjs/toolkit'
import { logger } from '#app/core/logging/logger.ts'
import { getBook } from '#app/database/entries/entry-books.ts'
import { getPreferences } from '#app/database/preferences.ts'
import type { BookFormat, DownloadStatus } from '#app/database/schema.ts'
import { isStreamingNow } from '#app/database/servers/provider-facts.ts'
import { bookOpened, playerQueued, publicationReady } from '#app/features/playback/bookshelf-slice.ts'
import { startAppListening } from '#app/store/listening.ts'
import { requestAutoDownload } from './auto-download.ts'

const ON_ITS_WAY: readonly unknown[] = ['DOWNLOADED', 'DOWNLOADING', 'QUEUED', 'WANTED']
const wantsDownload = (status: DownloadStatus | undefined, exists: boolean) =>
  exists && !ON_ITS_WAY.includes(status)

/** Returns no formats unless the opened one streams. */
async function formatsToDownload(bookUuid: string, opened: BookFormat): Promise<BookFormat[]> {
  const { downloadWhileStreaming } = await getPreferences()
  const chosen = (['readaloud', 'ebook', 'audiobook'] as const).filter((each) => downloadWhileStreaming[each])
  const book = chosen.length ? await getBook(bookUuid).catch(() => null) : null
  if (!book?.serverUuid) return []
  const downloaded = book[opened]?.downloadStatus === 'DOWNLOADED'
  if (!isStreamingNow({ provider: book.serverProvider, format: opened, downloaded })) return []
  return chosen.filter((format) =>
    wantsDownload(
      book[format]?.downloadStatus,
      format === 'readaloud' ? book.readaloud?.status === 'ALIGNED' : Boolean(book[format]),
    ),
  )
}

/** Downloads the chosen formats of a streamed book once it plays, so that the download doesn't delay its start. */
export function startDownloadWhileStreamingListener(): void {
  const isReady = isAnyOf(publicationReady, playerQueued)
  startAppListening({
    actionCreator: bookOpened,
    async effect({ payload: { bookUuid, format } }, listener) {
      listener.cancelActiveListeners()
      // In parallel, because the book can start playing before the reads are done
      const [formats] = await Promise.all([
        formatsToDownload(bookUuid, format),
        listener.condition(
          (action, state) => isReady(action) && state.bookshelf.currentlyPlayingBookUuid === bookUuid,
        ),
      ])
      for (const each of formats) {
        logger.info(`[downloadWhileStreaming] downloading the ${each} while it streams`, { bookUuid })
        const name = `[downloadWhileStreaming] ${each} not downloaded for ${bookUuid}:`
        await requestAutoDownload(listener.dispatch, { bookUuid, format: each }, name)
      }
    },
  })
}
