import { noop, once } from 'es-toolkit/function'
import { delay } from 'es-toolkit/promise'
import {
  endPlayerSession,
  getPlaybackSnapshot,
  isPublicationOpen,
  PublicationOpenTimeoutError,
  nativePlayer,
} from '#app/core/native/native-player.ts'
import { canStreamNow, isNetworkReachable } from '#app/core/network-policy.ts'
import { perfMark } from '#app/core/performance/marks.ts'
import { defaultPreferences } from '#app/core/preferences/default-preferences.ts'
import { markReported } from '#app/core/reporting/report-helpers.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { providerStreams, streamSourceFor } from '#app/database/servers/provider-facts.ts'
import { getEbookDownloadSnapshot } from '#app/database/storage/download-rows.ts'
import { bookDownloadEndpoints } from '#app/features/downloads/endpoints.ts'
import { readBook } from '#app/features/playback/cached-reads.ts'
import { signInAgainMessage } from '#app/features/playback/diagnose-failure.ts'
import { reconcileSnapshot } from '#app/features/playback/listeners/catch-up.ts'
import { opensText } from '#app/features/playback/open-request.ts'
import {
  bookOpened,
  ebookOpenedBeside,
  miniPlayerWidgetSwiped,
  OPEN_FAILED_MISSING_DOWNLOAD,
  publicationOpenFailed,
  publicationReady,
  STREAM_SIGNED_OUT,
} from '#app/features/playback/playback-slice.ts'
import {
  getCurrentTrack,
  getIsAudioLoading,
  getPublicationOpenError,
} from '#app/features/playback/selectors.ts'
import { copiesSettled } from '#app/features/positions/places.ts'
import { storeRecordedPositions } from '#app/features/positions/recorded-positions.ts'
import { updateStoryBook } from '#app/features/serials/story-books.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { showAlert, showConfirmation } from '#app/platform/display/dialogs.ts'
import type { OpenedStream, StreamOpening } from '#app/services/providers.ts'
import { onAction } from '#app/store/listening.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { EBOOK_BLOCKED_FALLBACK, fetchEbookForOpen } from './ebook-fetch.ts'
import {
  abandonOpenForMissingDownload,
  bookOpenFailed,
  canReadAnyway,
  condemnMissingDownload,
  type MissingCause,
  raisePlaybackIssue,
} from './failures.ts'
import { loadFresh } from './fresh-load.ts'
import { type LazyStream, openStream } from './manifests.ts'
import {
  type AudioOpenContext,
  ensurePublicationOpen,
  findServer,
  isDownloaded,
  type OpenContext,
  openLog,
  storedAudioManifest,
} from './open-context.ts'
import { isSessionOutdated } from './outdated-session.ts'
import { decideSession, reuseSession } from './session-reuse.ts'
import {
  fitPlaceToEdition,
  seedFromLinkedCopy,
  seedTextPlace,
  writeFirstTextPosition,
} from './start-place.ts'

const fileOfImportMissing = {
  message: "This book's file isn't on this device. You can get it again on the book's page.",
  cause: 'missing-file',
}

type Missing = { why: MissingCause; failure: { message: string; cause: string } }
type Fetching = Pick<OpenContext, 'dispatch' | 'bookUuid' | 'delay' | 'throwIfSuperseded'>
async function startEbookDownload({ dispatch, bookUuid }: Fetching) {
  const request = { bookUuid, format: 'ebook', origin: 'needed', forOpen: true } as const
  const { error } = await dispatch(bookDownloadEndpoints.endpoints.downloadBook.initiate(request))
  if (!error) return { error: null }
  return { error: 'error' in error && typeof error.error === 'string' ? error.error : EBOOK_BLOCKED_FALLBACK }
}

/** Adds the chapters that a followed story has got, and downloads the ebook if its files aren't on the device. */
async function bringEbook(
  open: Fetching,
  found: EntryBook,
): Promise<{ book: EntryBook; isNew?: boolean; missing?: Missing }> {
  const { bookUuid, dispatch } = open
  let book = found
  let missingFile = fileOfImportMissing
  if (book.isRoyalRoad)
    try {
      if (await updateStoryBook(bookUuid))
        book = (await readBook(dispatch, bookUuid, { refetch: true })) ?? book
    } catch (error) {
      missingFile = { ...fileOfImportMissing, message: syncErrorMessage(error) }
    }
  if (isDownloaded(book, 'ebook') && !(await condemnMissingDownload(dispatch, book, 'ebook'))) return { book }
  open.throwIfSuperseded()
  // An imported file can't be downloaded again
  if (!book.serverUuid) return { book, missing: { why: 'missing-file', failure: missingFile } }
  const fetched = await fetchEbookForOpen({
    isReachable: isNetworkReachable,
    readState: () => getEbookDownloadSnapshot(bookUuid),
    startDownload: () => startEbookDownload(open),
    delay: open.delay,
    now: Date.now,
  })
  open.throwIfSuperseded()
  openLog.info('[ebook-fast] fetch for open', { bookUuid, outcome: fetched.kind })
  if (fetched.kind !== 'ready') {
    const failure = { message: fetched.message, cause: `fetch-${fetched.kind}` }
    return { book, missing: { why: 'never-downloaded', failure } }
  }
  return { book: (await readBook(dispatch, bookUuid, { refetch: true })) ?? book, isNew: true }
}

/**
 * Opens an ebook's text for the reader beside the player. The session is that of its audiobook. Returns what to tell the
 * user if the ebook isn't on the device and can't be downloaded.
 */
export async function openEbookBeside(dispatch: AppDispatch, bookUuid: string): Promise<string | null> {
  dispatch(ebookOpenedBeside({ bookUuid }))
  const book = await readBook(dispatch, bookUuid)
  const brought = book && (await bringEbook({ dispatch, bookUuid, delay, throwIfSuperseded: noop }, book))
  if (brought?.missing) return brought.missing.failure.message
  await ensurePublicationOpen(bookUuid, 'ebook')
  if (brought) await fitPlaceToEdition(dispatch, brought.book)
  return null
}

async function openEbook(open: OpenContext, found: EntryBook) {
  const { bookUuid, dispatch } = open
  const { book: brought, isNew, missing } = await bringEbook(open, found)
  if (missing) return abandonOpenForMissingDownload(open, missing.why, missing.failure)
  // A linked copy's place can be projected into a new file only now, as that needs the chapters
  const book = (isNew && (await seedFromLinkedCopy(open, brought))) || brought
  const step = isPublicationOpen(bookUuid)
    ? 'publication already open; skipping openPublication'
    : 'opening publication'
  openLog.info(`[ebook-fast] ${step}`, { bookUuid })
  await ensurePublicationOpen(bookUuid, 'ebook')
  await seedTextPlace(open, book)
  open.throwIfSuperseded()
  dispatch(publicationReady())
  if (book.position) return
  openLog.info('[ebook-fast] no text position; creating first-position locator', { bookUuid })
  await writeFirstTextPosition(open, book)
}

/** Applies the cellular policy, asking the user where it says so. */
async function mayStream({ bookUuid, format }: OpenContext): Promise<boolean> {
  const { network } = await getPreferences().catch(() => defaultPreferences)
  const { allowed, needsAsk } = canStreamNow(network)
  if (allowed) return true
  if (!needsAsk) {
    openLog.warn('blocked streaming by cellular policy', { bookUuid, format })
    void showAlert(
      'Streaming over cellular is off',
      'Connect to Wi-Fi, download the book, or allow cellular streaming in Settings → Sync & Notifications → Sync & Network.',
    )
    return false
  }
  const confirmed = await showConfirmation(
    'Stream over cellular?',
    "This book isn't downloaded. Stream it now using cellular data?",
    'Stream',
  )
  if (!confirmed) openLog.info('user declined cellular streaming', { bookUuid, format })
  return confirmed
}

/** Closes the player when the stream was refused, unless it has the book already. */
function endRefusedOpen({ dispatch, getState, throwIfSuperseded }: OpenContext) {
  throwIfSuperseded()
  if (getIsAudioLoading(getState())) dispatch(publicationOpenFailed({ reason: OPEN_FAILED_MISSING_DOWNLOAD }))
}

function abandonStream(
  open: OpenContext,
  book: EntryBook,
  opening: Exclude<StreamOpening, OpenedStream>,
  cause: MissingCause,
) {
  if (opening.status === 'signedOut') {
    const copy = book.sources.find(({ bookUuid }) => bookUuid === book.uuid)
    return abandonOpenForMissingDownload(open, cause, {
      message: signInAgainMessage(copy?.serverName || 'your server'),
      cause: STREAM_SIGNED_OUT,
      serverUuid: book.serverUuid,
    })
  }
  if (opening.status !== 'unreachable')
    return abandonOpenForMissingDownload(open, cause, opening.status === 'failed' ? opening : undefined)
  openLog.warn('Storyteller stream manifest failed', { bookUuid: open.bookUuid, message: opening.message })
  open.dispatch(publicationOpenFailed({ reason: OPEN_FAILED_MISSING_DOWNLOAD }))
  if (canReadAnyway(open)) return
  void showAlert(
    "Couldn't reach the server",
    'Check the connection and try again, or download the book to listen offline.',
  )
}

async function openAudio(open: AudioOpenContext, found: EntryBook) {
  const { bookUuid, format, dispatch } = open
  const filesMissing = await condemnMissingDownload(dispatch, found, format)
  const book = (filesMissing && (await readBook(dispatch, bookUuid, { refetch: true }))) || found
  const cause = filesMissing ? 'missing-file' : 'never-downloaded'
  open.throwIfSuperseded()

  let stream: LazyStream | null = null
  let streamingHost: string | null = null
  if (filesMissing || !isDownloaded(book, format)) {
    const server = await findServer(book)
    if (!server || !providerStreams(server.provider, format)) {
      openLog.warn('blocked opening un-downloaded book; provider has no streaming support', {
        bookUuid,
        format,
        provider: server?.provider ?? null,
      })
      return abandonOpenForMissingDownload(
        open,
        cause,
        book.serverUuid || book.podcast ? undefined : fileOfImportMissing,
      )
    }
    if (!(await mayStream(open))) return endRefusedOpen(open)
    stream = once(() => openStream({ server, book, format }, dispatch))
    if (streamSourceFor(server.provider)?.rehostsToCurrentHost) streamingHost = server.baseUrl
  }

  const { reuse, hydrateTracks, nativeTrack } = await decideSession(open, streamingHost)
  const outdated = reuse && nativeTrack !== null && (await isSessionOutdated(open, book, nativeTrack))
  open.throwIfSuperseded()
  // An episode goes on while its show's list is replaced
  const isListed = storedAudioManifest(book, format)?.readingOrder?.some(
    ({ href }) => href === nativeTrack?.relativeUri,
  )
  if (reuse && nativeTrack && (!outdated || (book.podcast && isListed)))
    return reuseSession(open, book, stream, {
      hydrateTracks: hydrateTracks || outdated,
      isOutdated: outdated,
      nativeTrack,
    })

  const opening = (await stream?.()) ?? null
  open.throwIfSuperseded()
  if (opening && opening.status !== 'ready') return abandonStream(open, book, opening, cause)
  await loadFresh(open, opening, nativeTrack !== null)
}

async function openBook(open: OpenContext) {
  const { bookUuid, format, dispatch } = open
  await storeRecordedPositions('open')
  await copiesSettled(bookUuid)
  const found = await readBook(dispatch, bookUuid)
  open.throwIfSuperseded()
  if (!found) return openLog.warn('requested book missing', { bookUuid, format })
  const book = (await seedFromLinkedCopy(open, found)) ?? found
  if (format === 'ebook') return openEbook(open, book)
  await openAudio({ ...open, format }, book)

  // The store's audio was cleared, but the player didn't change: this restores the controls of what is still playing
  open.throwIfSuperseded()
  if (getPublicationOpenError(open.getState()) !== OPEN_FAILED_MISSING_DOWNLOAD) return
  const snapshot = await getPlaybackSnapshot()
  open.throwIfSuperseded()
  if (snapshot.currentTrack) reconcileSnapshot(dispatch, snapshot, 'open_abandoned')
}

async function reportFailedOpen(open: OpenContext, error: unknown) {
  const { bookUuid, format, dispatch } = open
  const message = (error instanceof Error && error.message) || 'unknown'
  dispatch(
    publicationOpenFailed({ reason: error instanceof PublicationOpenTimeoutError ? 'timeout' : message }),
  )
  // The previous book's controls were removed, so it must not continue to play
  if (!getCurrentTrack(open.getState())) void nativePlayer.pause().catch(noop)
  const book = await readBook(dispatch, bookUuid)
  openLog.error('LISTENER CRASHED', await bookOpenFailed(book, format, 'uncaught', error))
  markReported(error)
  if (book) await raisePlaybackIssue(open, book, error)
}

export function startBookOpenListeners(): void {
  /** The open that is to play, until it does. */
  let awaited: OpenContext | null = null
  let closings = 0
  onAction(miniPlayerWidgetSwiped, () => {
    awaited = null
    closings++
  })
  onAction(bookOpened, async ({ payload: request, type: actionType }, listener) => {
    listener.cancelActiveListeners()
    perfMark('bookOpen')
    const { bookUuid, format, surface } = request
    openLog.warn('action received', { bookUuid, format, surface, actionType })
    // The player's screen may open while its book still loads to play
    const isAwaited = !request.autoPlay && awaited?.bookUuid === bookUuid && awaited.format === format
    const sounding = isAwaited ? awaited : null
    const closingsBefore = closings
    const isClosed = () => !opensText(request) && closings > closingsBefore
    const open: OpenContext = {
      ...request,
      autoPlay: request.autoPlay || sounding !== null,
      seekToHref: request.seekToHref ?? sounding?.seekToHref,
      dispatch: listener.dispatch,
      getState: () => listener.getState(),
      previous: listener.getOriginalState().playback,
      seeksBefore: nativePlayer.getSeekCount(),
      pausesBefore: sounding?.pausesBefore ?? nativePlayer.getPauseCount(),
      throwIfSuperseded() {
        listener.throwIfCancelled()
        if (isClosed()) throw new Error('The player was closed')
      },
      delay: (ms) => listener.delay(ms),
    }
    awaited = open.autoPlay ? open : null
    try {
      await openBook(open)
    } catch (error) {
      // A failure of a superseded open must not mark the newer one as failed
      if (listener.signal.aborted)
        return openLog.debug('listener superseded (cancelled)', { bookUuid, format })
      // Its tracks may have been loaded since
      if (isClosed()) return await endPlayerSession()
      await reportFailedOpen(open, error)
      throw error
    } finally {
      if (awaited === open) awaited = null
    }
  })
}
