import { isEqual } from 'es-toolkit/predicate'
import { logger } from '#app/core/logging/logger.ts'
import { Storyteller } from '#app/core/native/storyteller.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { bookOpened, playbackIssueRaised } from '#app/features/playback/bookshelf-slice.ts'
import { readBook } from '#app/features/playback/cached-reads.ts'
import { playbackClock } from '#app/features/playback/playback-clock.ts'
import { indexOfTrack } from '#app/features/playback/track-records.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { withRoundedTimeFragment } from '#app/lib/publication/time-fragments.ts'
import { audiobookDownloadFinished } from '#app/store/actions.ts'
import type { AppDispatch, RootState } from '#app/store/types.ts'
import { startAppListening } from '#app/store/listening.ts'
import { type AudioOpenContext, findServer, isDownloaded, storedAudioManifest } from './open-context.ts'
import { generateTracks } from './tracks.ts'

/* The player keeps the addresses that it was loaded with, also across a restart. They can stop being the right ones. */

const isStreamed = ({ uri }: PlayerTrack) => /^https?:/i.test(uri)
const urisOf = (tracks: readonly PlayerTrack[]) => tracks.map(({ uri }) => uri)

/** True when the audio was downloaded since, its server has moved or given a new token, or the show's episodes have changed. */
async function hasNewAddresses(book: EntryBook, loaded: PlayerTrack): Promise<boolean> {
  if (loaded.format !== 'audiobook') return false
  if (book.podcast) {
    const [tracks, held] = await Promise.all([generateTracks(book, 'audiobook'), Storyteller.getTracks()])
    return !isEqual(urisOf(tracks), urisOf(held))
  }
  if (!isStreamed(loaded)) return false
  if (isDownloaded(book, 'audiobook')) return true
  const server = await findServer(book)
  if (!server) return false
  const address = URL.parse(loaded.uri)
  const token = address?.searchParams.get('X-Plex-Token')
  return URL.parse(server.baseUrl)?.origin !== address?.origin || (!!token && token !== server.plexToken)
}

/** Whether an open should load the tracks anew. Audio that plays well is never interrupted for it. */
export async function isSessionOutdated(
  { seekToHref, previous }: AudioOpenContext,
  book: EntryBook,
  loaded: PlayerTrack,
): Promise<boolean> {
  const mayInterrupt = Boolean(seekToHref || previous.playbackIssue) || !(await Storyteller.getIsPlaying())
  return mayInterrupt && hasNewAddresses(book, loaded)
}

/** Opens the playing book again at the same second, when its audio has new addresses. */
async function reloadStream(
  bookUuid: string,
  dispatch: AppDispatch,
  getState: () => RootState,
): Promise<void> {
  const isOpen = () => getState().bookshelf.currentlyPlayingBookUuid === bookUuid
  const loaded = getState().bookshelf.currentTrack
  if (loaded?.bookUuid !== bookUuid || !isStreamed(loaded) || !isOpen()) return
  const book = await readBook(dispatch, bookUuid, { refetch: true })
  if (!book || !(await hasNewAddresses(book, loaded)) || !isOpen()) return

  const { currentTrack, tracks, isPlaying } = getState().bookshelf
  const order = storedAudioManifest(book, 'audiobook')?.readingOrder
  // a download renames the tracks but keeps their order; a show keeps their names, in a list that grows
  const renamed =
    currentTrack && order?.length === tracks.length && order[indexOfTrack(tracks, currentTrack)]?.href
  const href = book.podcast ? currentTrack?.relativeUri : renamed
  logger.info('[playback] loading the streamed audio from its new place', { bookUuid })
  dispatch(
    bookOpened({
      bookUuid,
      format: 'audiobook',
      surface: 'listen',
      autoPlay: isPlaying,
      seekToHref: href ? withRoundedTimeFragment(href, playbackClock.getPosition()) : undefined,
    }),
  )
}

export function startStreamRecoveryListeners(): void {
  // at once, since chapters and positions are now read against the downloaded files
  startAppListening({
    actionCreator: audiobookDownloadFinished,
    effect: ({ payload }, store) => reloadStream(payload.bookUuid, store.dispatch, () => store.getState()),
  })
  startAppListening({
    actionCreator: playbackIssueRaised,
    async effect({ payload: { bookUuid, cause } }, store) {
      // an issue raised by a failed open must not start another
      if (cause.startsWith('player-')) await reloadStream(bookUuid, store.dispatch, () => store.getState())
    },
  })
}
