import {
  getLocalAudioBookCoverUrl,
  getLocalBookCoverUrl,
  isChosenCover,
  storedPath,
} from '#app/core/files/storage-layout.ts'
import { logger } from '#app/core/logging/logger.ts'
import { readRow } from '#app/database/read-row.ts'
import { replaceCover } from '#app/database/storage/book-files.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { downloadAsync } from '#app/platform/downloads.ts'
import { files } from '#app/platform/storage/files.ts'
import type { DownloadJob } from './download-job.ts'
import { isSuccess } from './transfer.ts'

type CoverSize = { audio: boolean; width: number; height: number }
const AUDIO_COVER = {
  size: { audio: true, width: 232, height: 232 },
  column: 'audiobookCoverLocalPath',
  pathOf: getLocalAudioBookCoverUrl,
} as const
const BOOK_COVER = {
  size: { audio: false, width: 232, height: 352 },
  column: 'ebookCoverLocalPath',
  pathOf: getLocalBookCoverUrl,
} as const
const COVERS = { ebook: [], audiobook: [AUDIO_COVER], readaloud: [AUDIO_COVER, BOOK_COVER] }

/** Saves the server's covers of an audiobook or readaloud, so that the player has them offline. Never throws. */
export async function ensureLocalCovers(
  job: DownloadJob,
  coverUrlFor: (size: CoverSize) => string,
  headers: Record<string, string>,
): Promise<void> {
  const { bookUuid, format, logPrefix } = job
  job.stage = 'saving_local_cover'
  for (const { size, column, pathOf } of COVERS[format])
    try {
      const book = await readRow('book', { uuid: bookUuid }, column)
      const held = book?.[column] ?? null
      const path = pathOf(bookUuid)
      // An error page must not replace the cover that an earlier download saved
      const fetched = `${path}.part`
      const answer = await downloadAsync(coverUrlFor(size), fetched, {
        headers,
        signal: job.signal,
        namedBy: '',
      })
      if (!isSuccess(answer.status) || answer.headers['content-type']?.startsWith('text/html')) {
        logger.warn(
          `${logPrefix} cover download HTTP ${answer.status} for ${bookUuid} (${column}), leaving remote cover`,
        )
        await files.deleteAsync(fetched, { idempotent: true })
        continue
      }
      await files.moveAsync({ from: fetched, to: path })
      // A chosen one stays. Undoing that shows this one, also offline
      if (!isChosenCover(held)) await replaceCover(bookUuid, column, held, path)
      logger.info(`${logPrefix} cover saved to ${storedPath(path)}`)
    } catch (error) {
      logger.warn(
        `${logPrefix} failed to save local cover (${column}) for ${bookUuid}: ${syncErrorMessage(error)}`,
      )
    }
}
