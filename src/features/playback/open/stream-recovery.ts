import { logger } from '#app/core/logging/logger.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { readBook } from '#app/features/playback/cached-reads.ts'
import { playbackClock } from '#app/features/playback/playback-clock.ts'
import {
  bookOpened,
  playbackIssueCleared,
  playbackIssueRaised,
  STREAM_SIGNED_OUT,
} from '#app/features/playback/playback-slice.ts'
import { indexOfTrack } from '#app/features/playback/track-records.ts'
import { podcastEndpoints } from '#app/features/podcasts/endpoints.ts'
import { checkServerNow } from '#app/features/sources/health/connection-endpoints.ts'
import { askForBook } from '#app/features/sources/moved-book.ts'
import { GoneError } from '#app/lib/errors/failure-code.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { withRoundedTimeFragment } from '#app/lib/publication/time-fragments.ts'
import { filesNow } from '#app/platform/storage/files.ts'
import { loadProvider } from '#app/services/providers.ts'
import { audiobookDownloadFinished, serverTokenChanged } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import type { AppDispatch, RootState } from '#app/store/types.ts'
import { findServer, storedAudioManifest } from './open-context.ts'
import { hasNewAddresses, isStreamed } from './outdated-session.ts'
import { registerAndroidStreamAuth } from './stream-auth.ts'

/* Continues a stream whose audio has moved, or explains why that fails. The player itself retries after an outage. */

type Store = { dispatch: AppDispatch; getState: () => RootState }

/** While a server is away, its addresses are checked less and less often. */
const FIRST_CHECK_MS = 5000
const LAST_CHECK_MS = 30_000
const MISSING_ON_SERVER = 'The audio file is missing on the server.'

/** The track in the player, when it is a stream of this book and the book is still the open one. */
function streamedTrack({ getState }: Store, bookUuid: string) {
  const { currentTrack: track, currentlyPlayingBookUuid } = getState().playback
  return track?.bookUuid === bookUuid && currentlyPlayingBookUuid === bookUuid && isStreamed(track)
    ? track
    : null
}

const hrefsOf = (book: EntryBook | null) =>
  (book && storedAudioManifest(book, 'audiobook'))?.readingOrder?.map(({ href }) => href) ?? []

/** Opens the book again at the same second. */
function reopen(store: Store, book: EntryBook, track: PlayerTrack, autoPlay: boolean): void {
  const { tracks } = store.getState().playback
  const hrefs = hrefsOf(book)
  // A download or a replaced file renames tracks but keeps their order; a podcast keeps their names, but the list grows
  const href = hrefs.includes(track.relativeUri)
    ? track.relativeUri
    : hrefs.length === tracks.length && hrefs[indexOfTrack(tracks, track)]
  logger.info('[playback] loading the audio from its new place', { bookUuid: book.uuid })
  store.dispatch(
    bookOpened({
      bookUuid: book.uuid,
      format: 'audiobook',
      surface: 'listen',
      autoPlay,
      seekToHref: href ? withRoundedTimeFragment(href, playbackClock.getPosition()) : undefined,
    }),
  )
}

/** Returns whether the audio had new addresses. `findTrack` returns null once the player has gone on to another book. */
async function followNewAddresses(
  store: Store,
  bookUuid: string,
  findTrack: typeof streamedTrack = streamedTrack,
): Promise<boolean> {
  const loaded = findTrack(store, bookUuid)
  const book = loaded && (await readBook(store.dispatch, bookUuid, { refetch: true }))
  if (!book || !(await hasNewAddresses(book, loaded))) return false
  const track = findTrack(store, bookUuid)
  if (track) reopen(store, book, track, store.getState().playback.isPlaying)
  return true
}

/** Returns the book with the new address of a file that was replaced or moved on its server, or null. */
async function findReplacedFile({ dispatch }: Store, bookUuid: string, missingHref: string) {
  const book = await readBook(dispatch, bookUuid)
  const server = await findServer(book)
  if (!book || !server) return null
  const source = await loadProvider(server.provider)
  async function readNewAddresses() {
    await source?.audioManifest?.(bookUuid, true)
    const found = await readBook(dispatch, bookUuid, { refetch: true })
    const hrefs = hrefsOf(found)
    if (!hrefs.length || hrefs.includes(missingHref)) throw new GoneError(MISSING_ON_SERVER)
    return found
  }
  return askForBook({ book, server }, readNewAddresses, dispatch).catch(() => null)
}

async function followReplacedFile(store: Store, bookUuid: string, missingHref: string, mayReopen: boolean) {
  const book = mayReopen ? await findReplacedFile(store, bookUuid, missingHref) : null
  const track = streamedTrack(store, bookUuid)
  if (track && book) reopen(store, book, track, true)
  else if (track)
    store.dispatch(
      playbackIssueRaised({ bookUuid, message: MISSING_ON_SERVER, cause: 'player-gone', serverUuid: null }),
    )
}

export function startStreamRecoveryListeners(): void {
  // Immediately, since chapters and positions now refer to the downloaded files
  onAction(audiobookDownloadFinished, async ({ payload }, store) => {
    await followNewAddresses(store, payload.bookUuid)
  })

  // An episode whose file the user has removed goes on as a stream
  onAction(
    podcastEndpoints.endpoints.removePodcastEpisodeDownloads.matchFulfilled,
    async ({ meta }, store) => {
      await followNewAddresses(store, meta.arg.originalArgs.bookUuid, ({ getState }, bookUuid) => {
        const track = getState().playback.currentTrack
        const isGone = track?.bookUuid === bookUuid && !isStreamed(track) && !filesNow.exists(track.uri)
        return isGone ? track : null
      })
    },
  )

  let lastMissing = ''
  onAction(playbackIssueRaised, async ({ payload: { bookUuid, cause } }, store) => {
    const { currentTrack } = store.getState().playback
    // Since the show was loaded, newer episodes have replaced this one on the device
    if (cause === 'player-missing' && currentTrack?.isEpisode && !isStreamed(currentTrack)) {
      const book = await readBook(store.dispatch, bookUuid, { refetch: true })
      if (book) reopen(store, book, currentTrack, true)
      return
    }
    const track = streamedTrack(store, bookUuid)
    // An issue raised by a failed open must not start another
    if (!track || !cause.startsWith('player-')) return
    store.cancelActiveListeners()
    if (await followNewAddresses(store, bookUuid)) return
    const serverUuid = track.streamAuth?.serverUuid
    if (!serverUuid) return
    if (cause === 'player-refused') {
      const { data: health } = await checkServerNow(serverUuid, store.dispatch)
      const message = 'Your account no longer has this server.'
      if (health?.status === 'no_access' && streamedTrack(store, bookUuid))
        store.dispatch(playbackIssueRaised({ bookUuid, message, cause: 'no-access', serverUuid }))
    }
    if (track.format !== 'audiobook') return
    if (cause === 'player-missing') {
      // Once for each file, in case the new open lists it again
      const isNew = lastMissing !== track.relativeUri
      lastMissing = track.relativeUri
      await followReplacedFile(store, bookUuid, lastMissing, isNew)
    }
    if (cause !== 'player-unreachable' && cause !== 'player-slow') return

    // After a change of network the other address can take a while to answer
    const isRetrying = ({ playback }: RootState) =>
      playback.isPlaying && playback.playbackIssue?.cause === cause
    let waitMs = FIRST_CHECK_MS
    do {
      await store.pause(checkServerNow(serverUuid, store.dispatch))
      if (store.getState().playback.playbackIssue?.cause !== cause) break
      if (await followNewAddresses(store, bookUuid)) return
      await store.condition((_, state) => !isRetrying(state), waitMs)
      waitMs = Math.min(2 * waitMs, LAST_CHECK_MS)
    } while (isRetrying(store.getState()))
    // Otherwise a server whose audio goes on would still count as unreachable
    await checkServerNow(serverUuid, store.dispatch)
  })

  // After a new sign-in, Play continues where the server refused
  onAction(serverTokenChanged, async ({ payload: { serverUuid } }, store) => {
    const { tracks, playbackIssue } = store.getState().playback
    if (playbackIssue?.cause === STREAM_SIGNED_OUT && playbackIssue.serverUuid === serverUuid)
      store.dispatch(playbackIssueCleared())
    if (!tracks.some(({ streamAuth }) => streamAuth?.serverUuid === serverUuid)) return
    await registerAndroidStreamAuth(tracks)
    if (['player-refused', 'no-access'].includes(playbackIssue?.cause ?? ''))
      store.dispatch(playbackIssueCleared())
  })
}
