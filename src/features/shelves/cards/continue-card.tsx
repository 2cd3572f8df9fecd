import type { ReactNode } from 'react'
import { View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { entryFormats } from '#app/features/covers/entry-formats.ts'
import { getCoverProgress, progressPosition } from '#app/features/shelves/book-progress.ts'
import { homeChapterLine, mainTitleOf } from '#app/features/shelves/book-text.ts'
import { BookThumbnailImage } from '#app/features/shelves/book-thumbnail.tsx'
import { homeBookKindOf } from '#app/features/shelves/layouts.ts'
import { useHomeMarkColors } from '#app/features/shelves/marks.tsx'
import { homeArtScale, isAccessibilityTextSize } from '#app/features/shelves/metrics.ts'
import { ProgressRing } from '#app/features/shelves/progress-ring.tsx'
import { useContentAreaWidth } from '#app/ui/layout/layout.tsx'
import { useFontScale } from '#app/ui/text/text-scaling.ts'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { HomeBookButtons } from './book-buttons.tsx'
import { CardDetailsLink } from './card-links.tsx'
import { BookCardSurface } from './card-surface.tsx'

const LARGE = { audioWidth: 130, textWidth: 105, title: { fontSize: 22, lineHeight: 26 }, ringFontSize: 14 }
const SMALL = { audioWidth: 110, textWidth: 84, title: { fontSize: 21, lineHeight: 26.25 }, ringFontSize: 13 }

type Props = {
  book: EntryBook
  /** The line above the title. */
  eyebrow: string
  /** Renders what is below the title. */
  details: (style: { color: string }) => ReactNode
  large?: boolean
  testID?: string
}

/** A book with its progress, and the buttons with which the user continues it. */
export function ContinueCard({ book, eyebrow, details, large = false, testID }: Props) {
  const fontScale = useFontScale()
  const hasLargeText = isAccessibilityTextSize(fontScale)
  const isWide = useContentAreaWidth() >= 600 && !hasLargeText
  const { dark, foreground, accent, track } = useHomeMarkColors()
  const isAudio = homeBookKindOf(entryFormats(book)) === 'audio'
  const title = mainTitleOf(book)
  const chapter = homeChapterLine(progressPosition(book)?.locator?.title, book.title)
  const { progressPercentage, isCompleted } = getCoverProgress(book)
  const look = large ? LARGE : SMALL
  const primary = dark ? '#ffffff' : foreground
  const secondary = { color: dark ? 'rgba(255,255,255,0.78)' : 'rgba(0,0,0,0.66)' }

  return (
    <BookCardSurface testID={testID} book={book} isAudio={isAudio}>
      <View className={cn('items-center gap-4', !hasLargeText && 'flex-row')}>
        <CardDetailsLink testID="card-poster" bookUuid={book.uuid} title={title} hiddenFromScreenReader>
          <BookThumbnailImage
            book={book}
            width={Math.round((isAudio ? look.audioWidth : look.textWidth) * homeArtScale(fontScale))}
            shape={isAudio ? 'square' : 'cover'}
          />
        </CardDetailsLink>
        <View className={cn('gap-1', hasLargeText ? 'self-stretch' : 'flex-1')}>
          <Text className="text-xs font-bold tracking-wider uppercase" style={secondary}>
            {eyebrow}
          </Text>
          <CardDetailsLink testID="card-title" bookUuid={book.uuid} title={title}>
            <Text
              numberOfLines={4}
              maxFontSizeMultiplier={2}
              className="font-bold"
              style={{ ...look.title, color: primary }}
            >
              {title}
            </Text>
          </CardDetailsLink>
          {details(secondary)}
          <View className={cn('flex-row flex-wrap items-center gap-x-2', large && 'mt-1')}>
            {!book.podcast && (large || progressPercentage > 0 || isCompleted) && (
              <ProgressRing
                percent={progressPercentage}
                completed={isCompleted}
                fontSize={look.ringFontSize}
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
        {isWide && (
          <View className="w-55">
            <HomeBookButtons book={book} onDark={dark} stacked />
          </View>
        )}
      </View>
      {!isWide && <HomeBookButtons book={book} onDark={dark} />}
    </BookCardSurface>
  )
}
