import { View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { BookCover } from '#app/features/covers/book-cover.tsx'
import { entryCoverBooks } from '#app/features/covers/entry-formats.ts'
import { isStreamed } from '#app/features/playback/open/outdated-session.ts'
import { getCurrentTrack } from '#app/features/playback/selectors.ts'
import { useCurrentlyPlayingBook } from '#app/features/player/use-currently-playing-book.ts'
import { getAuthorNames } from '#app/features/shelves/book-text.ts'
import { useAppSelector } from '#app/store/hooks.ts'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { audioFacts } from './audio-facts.ts'
import { PlayerSheet, SheetNote } from './player-sheet.tsx'

const coverStyle = { width: 220, height: 220, borderRadius: 12, overflow: 'hidden' } as const

function MediaInfoBody({ book }: { book: EntryBook }) {
  const authors = getAuthorNames(book)
  const { audiobook } = book
  const track = useAppSelector(getCurrentTrack)
  // Of a show, some episodes are downloaded
  const episode = track?.isEpisode ? track : null
  const facts = audioFacts(
    audiobook?.manifest?.readingOrder?.filter(({ href }) => !episode || href === episode.relativeUri),
    {
      downloaded: episode ? !isStreamed(episode) : audiobook?.downloadStatus === 'DOWNLOADED',
      sizeBytes: episode ? null : audiobook?.fileSizeBytes,
    },
  )
  return (
    <>
      <View className="items-center">
        <BookCover book={entryCoverBooks(book).audio} kind="audio" style={coverStyle} />
        <Text className="font-display mt-4 text-center text-xl">{book.title}</Text>
        {!!authors && <Text className="text-muted-foreground text-center text-sm">{authors}</Text>}
      </View>
      {facts.length ? (
        <View className="border-border rounded-xl border px-4">
          {facts.map(({ label, value }, index) => (
            <View
              key={label}
              className={cn('border-border flex-row justify-between gap-4 py-3', index > 0 && 'border-t')}
            >
              <Text className="text-muted-foreground text-sm">{label}</Text>
              <Text className="shrink text-right text-sm font-medium">{value}</Text>
            </View>
          ))}
        </View>
      ) : (
        <SheetNote>No audio information available</SheetNote>
      )}
    </>
  )
}

export function MediaInfoSheet() {
  const { book } = useCurrentlyPlayingBook()
  return (
    <PlayerSheet title="Media Info">
      {book ? <MediaInfoBody book={book} /> : <SheetNote>Nothing is playing.</SheetNote>}
    </PlayerSheet>
  )
}
