import { isEqual } from 'es-toolkit/predicate'
import { isWebAddress } from '#app/core/cover-addresses.ts'
import { nativePlayer } from '#app/core/native/native-player.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { isSameOrigin } from '#app/lib/addresses/token-header.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { type AudioOpenContext, findServer, isDownloaded, storedAudioManifest } from './open-context.ts'
import { generateTracks } from './tracks.ts'

/*
 * The player keeps the addresses of its tracks, even after a restart. These functions check whether they are still
 * valid.
 */

export const isStreamed = ({ uri }: PlayerTrack) => isWebAddress(uri)
const urisOf = (tracks: readonly PlayerTrack[]) => tracks.map(({ uri }) => uri)

/**
 * True when the audio was downloaded since, its server has moved or has other files for the book, or the show's episodes
 * have changed.
 */
export async function hasNewAddresses(book: EntryBook, loaded: PlayerTrack): Promise<boolean> {
  if (loaded.format !== 'audiobook') return false
  if (book.podcast) {
    const [tracks, held] = await Promise.all([generateTracks(book, 'audiobook'), nativePlayer.getTracks()])
    return !isEqual(urisOf(tracks), urisOf(held))
  }
  const { readingOrder } = storedAudioManifest(book, 'audiobook') ?? {}
  // What streams may have no stored list
  if (readingOrder && !readingOrder.some(({ href }) => href === loaded.relativeUri)) return true
  if (!isStreamed(loaded)) return false
  if (isDownloaded(book, 'audiobook')) return true
  const server = await findServer(book)
  return !!server && !isSameOrigin(loaded.uri, server.baseUrl)
}

/** Whether an open should load the tracks anew. Audio that plays well is never interrupted for it. */
export async function isSessionOutdated(
  { seekToHref, previous }: AudioOpenContext,
  book: EntryBook,
  loaded: PlayerTrack,
): Promise<boolean> {
  const mayInterrupt = Boolean(seekToHref || previous.playbackIssue) || !(await nativePlayer.getIsPlaying())
  return mayInterrupt && hasNewAddresses(book, loaded)
}
