import { skipToken } from '@reduxjs/toolkit/query'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { entryFormats } from '#app/features/covers/entry-formats.ts'
import { useGetBookQuery } from '#app/features/library/book-endpoints.ts'
import { getCurrentTrack, getIsPlaying } from '#app/features/playback/selectors.ts'
import { isBookFinished } from '#app/features/shelves/book-progress.ts'
import { homeBookKindOf } from '#app/features/shelves/layouts.ts'
import { useAppSelector } from '#app/store/hooks.ts'
import { CardAuthorLinks } from './card-links.tsx'
import { ContinueCard } from './continue-card.tsx'

/** Shows the book in the player, unless it is finished and paused; else the one that was read last. */
export function HomeNowPlayingCard({ fallbackBook }: { fallbackBook: EntryBook }) {
  const loadedUuid = useAppSelector((state) => getCurrentTrack(state)?.bookUuid)
  const isPlaying = useAppSelector(getIsPlaying)
  const { currentData: copy } = useGetBookQuery(loadedUuid ? { uuid: loadedUuid } : skipToken)
  // The shelves below show the book by the copy that represents it, which can have another cover than the one heard
  const isOnShelf = copy?.entryUuid === fallbackBook.uuid
  const { currentData: entry } = useGetBookQuery(copy && !isOnShelf ? { uuid: copy.entryUuid } : skipToken)
  const loaded = isOnShelf ? fallbackBook : entry
  const book = loaded && (isPlaying || !isBookFinished(loaded)) ? loaded : fallbackBook
  const isAudio = homeBookKindOf(entryFormats(book)) === 'audio'
  const eyebrow =
    book === loaded && isPlaying ? 'Listening' : isAudio ? 'Continue listening' : 'Continue reading'
  return (
    <ContinueCard
      large
      book={book}
      eyebrow={eyebrow}
      details={(style) => <CardAuthorLinks authors={book.authors} className="text-base" style={style} />}
    />
  )
}
