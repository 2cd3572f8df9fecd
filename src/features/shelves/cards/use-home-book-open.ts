import { nativePlayer } from '#app/core/native/native-player.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { entryFormats } from '#app/features/covers/entry-formats.ts'
import { entryHoldsCopy } from '#app/features/library/downloaded-formats.ts'
import { isTakenFrom } from '#app/features/library/format-rows.ts'
import { homeOpenTargets } from '#app/features/library/open-targets.ts'
import { openListenSession, openReadSession } from '#app/features/navigation/open-media.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { getCurrentTrack, getIsPlaying } from '#app/features/playback/selectors.ts'
import { playPressed } from '#app/store/actions.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'

/**
 * Whether the user would no longer get this copy's audio: another one was chosen, or a better format has arrived. The player
 * keeps its last book even over restarts.
 */
function isReplaced(book: EntryBook, track: { bookUuid: string; format: BookFormat }): boolean {
  const { listen } = homeOpenTargets(book, { streams: false })
  return (
    !isTakenFrom(book.sources, track.format, track.bookUuid) || (!!listen && listen.format !== track.format)
  )
}

/**
 * Returns the actions of a card's Read and Listen buttons. If nothing can be opened, they lead to the book's page,
 * which can download it.
 */
export function useHomeBookOpen(book: EntryBook) {
  const dispatch = useAppDispatch()
  const { tabPush } = useTabRouter()
  const track = useAppSelector(getCurrentTrack)
  const isLoaded = !!track && entryHoldsCopy(book, track.bookUuid)
  const playing = useAppSelector(getIsPlaying) && isLoaded
  const { hasEbook, hasAudio, hasReadaloud } = entryFormats(book)
  const openDetails = () => tabPush(`book/${book.uuid}`)

  function read() {
    const target = homeOpenTargets(book).read
    if (target) openReadSession(target)
    else openDetails()
  }
  function listen() {
    const target = homeOpenTargets(book).listen
    if (playing) void nativePlayer.pause()
    else if (isLoaded && !(target && isReplaced(book, track)))
      dispatch(playPressed({ automaticRewind: true }))
    else if (target) openListenSession({ ...target, autoPlay: true })
    else openDetails()
  }
  return { canRead: hasEbook || hasReadaloud, canListen: hasAudio || hasReadaloud, playing, read, listen }
}
