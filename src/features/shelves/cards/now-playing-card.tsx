import { skipToken } from '@reduxjs/toolkit/query'
import { useWindowDimensions, View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { entryFormats } from '#app/features/covers/entry-formats.ts'
import { useGetBookQuery } from '#app/features/library/book-endpoints.ts'
import { getCurrentTrack, getIsPlaying } from '#app/features/playback/selectors.ts'
import { getCoverProgress, isBookFinished, progressPosition } from '#app/features/shelves/book-progress.ts'
import { homeChapterLine, mainTitle } from '#app/features/shelves/book-text.ts'
import { BookThumbnailImage } from '#app/features/shelves/book-thumbnail.tsx'
import { homeBookKindOf } from '#app/features/shelves/layouts.ts'
import { useHomeMarkColors } from '#app/features/shelves/marks.tsx'
import { homeArtScale, isAccessibilityTextSize } from '#app/features/shelves/metrics.ts'
import { ProgressRing } from '#app/features/shelves/progress-ring.tsx'
import { useAppSelector } from '#app/store/hooks.ts'
import { Text } from '#app/ui/text.tsx'
import { cn } from '#app/ui/variants.ts'
import { HomeBookButtons } from './book-buttons.tsx'
import { CardAuthorLinks, CardDetailsLink } from './card-links.tsx'
import { BookCardSurface } from './card-surface.tsx'

/** Shows the book in the player, unless it is finished and paused; else the one that was read last. */
export function HomeNowPlayingCard({ fallbackBook }: { fallbackBook: EntryBook }) {
  const loadedUuid = useAppSelector((state) => getCurrentTrack(state)?.bookUuid)
  const isPlaying = useAppSelector(getIsPlaying)
  const { currentData: loaded } = useGetBookQuery(loadedUuid ? { uuid: loadedUuid } : skipToken)
  const { width, fontScale } = useWindowDimensions()
  const { dark, foreground, accent, track } = useHomeMarkColors()

  const book = loaded && (isPlaying || !isBookFinished(loaded)) ? loaded : fallbackBook
  const isAudio = homeBookKindOf(entryFormats(book)) === 'audio'
  const eyebrow =
    book === loaded && isPlaying ? 'Listening' : isAudio ? 'Continue listening' : 'Continue reading'
  const title = mainTitle(book.title)
  const chapter = homeChapterLine(progressPosition(book)?.locator?.title, book.title)
  const { progressPercentage, isCompleted } = getCoverProgress(book)
  const largeText = isAccessibilityTextSize(fontScale)
  const wide = width >= 600 && !largeText
  const primary = dark ? '#ffffff' : foreground
  const secondary = { color: dark ? 'rgba(255,255,255,0.78)' : 'rgba(0,0,0,0.66)' }

  return (
    <BookCardSurface book={book} isAudio={isAudio}>
      <View className={cn('items-center gap-4', !largeText && 'flex-row')}>
        <CardDetailsLink bookUuid={book.uuid} title={title} hiddenFromScreenVoduro>
          <BookThumbnailImage
            book={book}
            width={Math.round((isAudio ? 130 : 105) * homeArtScale(fontScale))}
            shape={isAudio ? 'square' : 'cover'}
          />
        </CardDetailsLink>
        <View className={cn('gap-1', largeText ? 'self-stretch' : 'flex-1')}>
          <Text className="text-xs font-bold tracking-wider uppercase" style={secondary}>
            {eyebrow}
          </Text>
          <CardDetailsLink bookUuid={book.uuid} title={title}>
            <Text
              numberOfLines={4}
              maxFontSizeMultiplier={2}
              className="font-bold"
              style={{ fontSize: 22, lineHeight: 26, color: primary }}
            >
              {title}
            </Text>
          </CardDetailsLink>
          <CardAuthorLinks authors={book.authors} className="text-base" style={secondary} />
          <View className="mt-1 flex-row flex-wrap items-center gap-x-2">
            <ProgressRing
              percent={progressPercentage}
              completed={isCompleted}
              fontSize={14}
              color={accent}
              trackColor={track}
              textColor={primary}
            />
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
