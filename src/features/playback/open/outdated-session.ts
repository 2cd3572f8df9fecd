import { isEqual } from 'es-toolkit/predicate'
import { logger } from '#app/core/logging/logger.ts'
import { Storyteller } from '#app/core/native/storyteller.ts'
import { type EntryBook, getBook } from '#app/database/entries/entry-books.ts'
import { bookOpened, playbackIssueRaised } from '#app/features/playback/bookshelf-slice.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { startAppListening } from '#app/store/listening.ts'
import { type AudioOpenContext, findServer, isDownloaded } from './open-context.ts'
import { generateTracks } from './tracks.ts'

/* The player keeps the addresses that it was loaded with, also across a restart. They can stop being the right ones. */

const isStreamed = ({ uri }: PlayerTrack) => /^https?:/i.test(uri)
const urisOf = (tracks: readonly PlayerTrack[]) => tracks.map(({ uri }) => uri)

/** True when the audio was downloaded since, its server has moved, or the show's episodes have changed. */
async function hasNewAddresses(book: EntryBook, loaded: PlayerTrack): Promise<boolean> {
  if (loaded.format !== 'audiobook') return false
  if (book.podcast) {
    const [tracks, held] = await Promise.all([generateTracks(book, 'audiobook'), Storyteller.getTracks()])
    return !isEqual(urisOf(tracks), urisOf(held))
  }
  if (!isStreamed(loaded)) return false
  if (isDownloaded(book, 'audiobook')) return true
  const server = await findServer(book)
  return !!server && URL.parse(server.baseUrl)?.origin !== URL.parse(loaded.uri)?.origin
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

/** When a stream breaks off and its audio is now on the device or at another address, listening goes on from there. */
export function startStreamRecoveryListener(): void {
  startAppListening({
    actionCreator: playbackIssueRaised,
    async effect({ payload: { bookUuid } }, listener) {
      const { currentTrack: track, currentlyPlayingBookUuid, isPlaying } = listener.getState().bookshelf
      if (
        !track ||
        !isStreamed(track) ||
        track.bookUuid !== bookUuid ||
        currentlyPlayingBookUuid !== bookUuid
      )
        return
      listener.cancelActiveListeners()
      const book = await listener.pause(getBook(track.bookUuid))
      if (!book || !(await listener.pause(hasNewAddresses(book, track)))) return
      // the user may have opened another book meanwhile
      if (listener.getState().bookshelf.currentlyPlayingBookUuid !== bookUuid) return
      logger.info('[playback] the stream broke off; loading the audio from its new place', { bookUuid })
      listener.dispatch(
        bookOpened({ bookUuid: book.uuid, format: 'audiobook', surface: 'listen', autoPlay: isPlaying }),
      )
    },
  })
}
