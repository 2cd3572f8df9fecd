import { View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { entryFormats } from '#app/features/covers/entry-formats.ts'
import type { SeriesRunEntry } from '#app/features/history/series-run.ts'
import { getCoverProgress, progressPosition } from '#app/features/shelves/book-progress.ts'
import { homeChapterLine, mainTitle } from '#app/features/shelves/book-text.ts'
import { BookThumbnailImage } from '#app/features/shelves/book-thumbnail.tsx'
import { homeBookKindOf } from '#app/features/shelves/layouts.ts'
import { useHomeMarkColors } from '#app/features/shelves/marks.tsx'
import { homeArtScale, isAccessibilityTextSize } from '#app/features/shelves/metrics.ts'
import { ProgressRing } from '#app/features/shelves/progress-ring.tsx'
import { useFontScale } from '#app/features/shelves/use-metrics.ts'
import { useContentAreaWidth } from '#app/ui/layout/layout.tsx'
import { Text } from '#app/ui/text.tsx'
import { cn } from '#app/ui/variants.ts'
import { HomeBookButtons } from './book-buttons.tsx'
import { CardDetailsLink } from './card-links.tsx'
import { BookCardSurface } from './card-surface.tsx'
import { entryOrdinal, relativeDay } from './series-texts.ts'

/** Shows the book with which to continue a series. */
export function SeriesLeftOffCard({ book, entry }: { book: EntryBook; entry: SeriesRunEntry }) {
  const fontScale = useFontScale()
  const largeText = isAccessibilityTextSize(fontScale)
  const wide = useContentAreaWidth() >= 600 && !largeText
  const { dark, foreground, accent, track } = useHomeMarkColors()
  const isAudio = homeBookKindOf(entryFormats(book)) === 'audio'
  const reading = entry.state === 'reading'
  const day = reading && relativeDay(entry.lastActivityAt)
  const title = mainTitle(book.title)
  const chapter = homeChapterLine(progressPosition(book)?.locator?.title, book.title)
  const { progressPercentage, isCompleted } = getCoverProgress(book)
  const primary = dark ? '#ffffff' : foreground
  const secondary = { color: dark ? 'rgba(255,255,255,0.78)' : 'rgba(0,0,0,0.66)' }
  return (
    <BookCardSurface testID="series-left-off-card" book={book} isAudio={isAudio}>
      <View className={cn('items-center gap-4', !largeText && 'flex-row')}>
        <CardDetailsLink testID="card-poster" bookUuid={book.uuid} title={title} hiddenFromScreenVoduro>
          <BookThumbnailImage
            book={book}
            width={Math.round((isAudio ? 110 : 84) * homeArtScale(fontScale))}
            shape={isAudio ? 'square' : 'cover'}
          />
        </CardDetailsLink>
        <View className={cn('gap-1', largeText ? 'self-stretch' : 'flex-1')}>
          <Text className="text-xs font-bold tracking-wider uppercase" style={secondary}>
            {reading ? 'Where you left off' : 'Start here'}
          </Text>
          <CardDetailsLink testID="card-title" bookUuid={book.uuid} title={title}>
            <Text
              numberOfLines={4}
              maxFontSizeMultiplier={2}
              className="text-xl font-bold"
              style={{ color: primary }}
            >
              {title}
            </Text>
          </CardDetailsLink>
          <Text
            className="text-sm"
            style={secondary}
          >{`${entryOrdinal(entry)}${day ? ` · last read ${day}` : ''}`}</Text>
          <View className="flex-row flex-wrap items-center gap-x-2">
            {(progressPercentage > 0 || isCompleted) && (
              <ProgressRing
                percent={progressPercentage}
                completed={isCompleted}
                color={accent}
                trackColor={track}
                textColor={primary}
              />
            )}
            {chapter && (
              <Text numberOfLines={2} className="shrink text-sm" style={secondary}>
                {chapter}
              </Text>
            )}
          </View>
        </View>
        {wide && (
          <View className="w-55">
            <HomeBookButtons book={book} onDark={dark} stacked />
          </View>
        )}
      </View>
      {!wide && <HomeBookButtons book={book} onDark={dark} />}
    </BookCardSurface>
  )
}
