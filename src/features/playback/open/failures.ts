import { getNetworkPath } from '#app/core/native/device-facts.ts'
import { providerTag, yesNo } from '#app/core/reporting/report-helpers.ts'
import { reportableError } from '#app/core/reporting/reportable-error.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { BOOKS_AWAY_MESSAGE, BooksAwayError, requireBooksFolder } from '#app/database/storage/book-files.ts'
import { removeBookDownloads } from '#app/database/storage/download-rows.ts'
import { replaceLostDownloads } from '#app/features/downloads/auto-download.ts'
import { hasSomeTracks, recoverFiles } from '#app/features/downloads/verify-files.ts'
import { isDeviceOnlyBook } from '#app/features/library/downloaded-formats.ts'
import { diagnoseFailure } from '#app/features/playback/diagnose-failure.ts'
import {
  NO_RECORDINGS,
  NOT_RECORDED_YET,
  OPEN_FAILED_MISSING_DOWNLOAD,
  playbackIssueRaised,
  publicationOpenFailed,
} from '#app/features/playback/playback-slice.ts'
import { isAudioFormat } from '#app/features/playback/track-records.ts'
import { checkServerNow, connectionEndpoints } from '#app/features/sources/health/connection-endpoints.ts'
import { isServerDown } from '#app/features/sources/health/health-rules.ts'
import { DISK_FULL_MESSAGE, isDiskFull } from '#app/lib/errors/error-text.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { prepareNoticeToast } from '#app/store/undo-toast.ts'
import { findServer, isDownloaded, type OpenContext, openLog } from './open-context.ts'

export type MissingCause = 'missing-file' | 'never-downloaded'

const issue = (message: string, cause: string) => (bookUuid: string) =>
  playbackIssueRaised({ bookUuid, message, cause, serverUuid: null })

/** Shows why the book doesn't play: by the failure itself, or by the state of the servers. Never rejects. */
export async function raisePlaybackIssue(
  { dispatch }: { dispatch: AppDispatch },
  book: EntryBook,
  failure?: unknown,
): Promise<void> {
  const isAway = failure instanceof BooksAwayError
  if (isAway || isDiskFull(failure)) {
    const [message, cause] = isAway ? [BOOKS_AWAY_MESSAGE, 'books-away'] : [DISK_FULL_MESSAGE, 'disk-full']
    return void dispatch(issue(message, cause)(book.uuid))
  }
  try {
    // What is stored is the state before this failure. Without `forceActive`, it would change only after several checks
    if (book.serverUuid && getNetworkPath().isOnline) await checkServerNow(book.serverUuid, dispatch)
    const read = connectionEndpoints.endpoints.listServerHealth.initiate(undefined, {
      subscribe: false,
      forceRefetch: true,
    })
    const [{ data: health = [] }, server] = await Promise.all([dispatch(read), findServer(book)])
    const { cause, message, tappable } = diagnoseFailure({
      isOnline: getNetworkPath().isOnline,
      serverStatus: health.find(({ serverUuid }) => serverUuid === book.serverUuid)?.status,
      otherServerStatuses: health
        .filter(({ serverUuid }) => serverUuid !== book.serverUuid)
        .map(({ status }) => status),
      serverName: server?.name || 'your server',
    })
    dispatch(
      playbackIssueRaised({
        bookUuid: book.uuid,
        message,
        cause,
        serverUuid: tappable ? book.serverUuid : null,
      }),
    )
  } catch (error) {
    openLog.warn('failed to diagnose playback issue', { error })
  }
}

export const recordingsMissing = issue('The recordings of this book are missing', NO_RECORDINGS)
/** Shown until another track plays, or the player starts, pauses or is closed. */
export const chapterUnrecorded = issue(
  'The chapter that you are reading isn’t recorded yet.',
  NOT_RECORDED_YET,
)

/**
 * Resets a download whose files are missing, and returns whether it did. Throws when they may be there: on a disk that is
 * away, or packed while there is no room. A recording that no server can send now stays with the tracks that are left.
 */
export async function condemnMissingDownload(
  dispatch: AppDispatch,
  book: EntryBook,
  format: BookFormat,
): Promise<boolean> {
  if (!isDownloaded(book, format) || (format === 'audiobook' && book.podcast)) return false
  const target = { bookUuid: book.uuid, format }
  if (await recoverFiles(target)) return false
  const canComeAgain = async () =>
    !isDeviceOnlyBook(book) &&
    !(format === 'readaloud' && book.readaloud?.generated === 'true') &&
    !book.sources.some(({ bookUuid, isAway }) => bookUuid === book.uuid && isAway) &&
    // Its server may have gone away since it was last asked
    !(book.serverUuid && isServerDown((await checkServerNow(book.serverUuid, dispatch)).data?.status))
  if ((await hasSomeTracks(target)) && !(await canComeAgain())) return false
  await requireBooksFolder()
  openLog.warn('DOWNLOADED row has no file on disk; marking not downloaded', target)
  await removeBookDownloads(book.uuid, format)
  await replaceLostDownloads(dispatch)
  return true
}

/** Ends an open that has nothing to show or play. The media screen closes on it. */
export function abandonOpenForMissingDownload(
  { dispatch, bookUuid, format, surface }: OpenContext,
  cause: MissingCause,
  instead?: { message: string; cause: string; serverUuid?: string | null },
): void {
  openLog.warn('abandoning open: nothing to open on this device', { bookUuid, format, cause })
  const usualMessage =
    cause === 'missing-file'
      ? 'Downloaded file missing. Download again.'
      : `Not downloaded yet. Download to ${format === 'audiobook' ? 'listen' : 'read'}.`
  const { message = usualMessage, serverUuid = null } = instead ?? {}
  dispatch(playbackIssueRaised({ bookUuid, message, cause: instead?.cause ?? cause, serverUuid }))
  // Only the book's page shows the issue, and the screen may close to another one
  if (!canReadAnyway({ format, surface })) dispatch(prepareNoticeToast(message))
  dispatch(publicationOpenFailed({ reason: OPEN_FAILED_MISSING_DOWNLOAD }))
}

/** The ebook beside an audiobook can be read without the audio. */
export const canReadAnyway = ({ format, surface }: Pick<OpenContext, 'format' | 'surface'>): boolean =>
  format === 'audiobook' && surface === 'read'

type Stage = 'uncaught' | 'reuse-open-publication' | 'origin-manifest' | 'manifest-repair' | 'tracks'

/** The crash report of a failed open. Logging it at error level sends it. */
export async function bookOpenFailed(
  book: EntryBook | null,
  format: BookFormat,
  stage: Stage,
  error: unknown,
) {
  const server = await findServer(book)
  return reportableError('BookOpenFailed', error, {
    tags: {
      'open.format': format,
      'open.source': server ? providerTag(server.provider) : 'local',
      ...(book && {
        'open.streamed': yesNo(isAudioFormat(format) && !isDownloaded(book, format)),
        'open.linked': yesNo(book.sources.length > 1),
      }),
      'open.stage': stage,
    },
  })
}
