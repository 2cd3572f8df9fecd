import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { SeriesRunEntry } from '#app/features/history/series-run.ts'
import { useToday } from '#app/ui/hooks/today.ts'
import { Text } from '#app/ui/text/text.tsx'
import { ContinueCard } from './continue-card.tsx'
import { entryOrdinal, relativeDay } from './series-texts.ts'

/** Shows the book with which to continue a series. */
export function SeriesLeftOffCard({ book, entry }: { book: EntryBook; entry: SeriesRunEntry }) {
  const reading = entry.state === 'reading'
  const today = useToday()
  const day = reading && relativeDay(entry.lastActivityAt, today)
  return (
    <ContinueCard
      testID="series-left-off-card"
      book={book}
      eyebrow={reading ? 'Where you left off' : 'Start here'}
      details={(style) => (
        <Text className="text-sm" style={style}>
          {`${entryOrdinal(entry)}${day ? ` · last read ${day}` : ''}`}
        </Text>
      )}
    />
  )
}
