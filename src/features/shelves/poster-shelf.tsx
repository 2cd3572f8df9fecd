import { memo, useDeferredValue } from 'react'
import { useWindowDimensions, View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { useCoverPrefetch } from '#app/features/covers/use-cover-prefetch.ts'
import { ShelfHeading } from '#app/ui/covers/shelf-heading.tsx'
import { homeShelfCoverSize } from '#app/ui/covers/shelf-metrics.ts'
import { useContentAreaWidth, useSideInsetPadding } from '#app/ui/layout/layout.tsx'
import { useFontScale } from '#app/ui/text/text-scaling.ts'
import { Text } from '#app/ui/text/text.tsx'
import { HomeBookCell } from './book-cell.tsx'
import { mainTitleOf } from './book-text.ts'
import { homeBookKindForBook, shelfBoxOf } from './layouts.ts'
import { POSTER_GAP, posterShelfSizing, posterTitleLines, SHELF_PAGE_PADDING } from './metrics.ts'
import { type ShelfHref, useShelfOpener } from './shelf-opener.ts'
import { ShelfScroller } from './shelf-scroller.tsx'
import { useHomeShelfMetrics } from './use-metrics.ts'

export type ShelfProps = { label: string; href?: ShelfHref; books: readonly EntryBook[]; count?: number }
type Props = ShelfProps & {
  /** Without this message, an empty shelf isn't shown. */
  emptyMessage?: string
  eyebrowFor?: (book: EntryBook) => string | null | undefined
  showAuthor?: boolean
  syncedLabel?: string
}

export const HomePosterShelf = memo(function HomePosterShelf({
  label,
  href,
  books,
  count,
  emptyMessage,
  eyebrowFor,
  showAuthor = true,
  syncedLabel,
}: Props) {
  const metrics = useHomeShelfMetrics()
  const { leadingInset } = metrics
  const fontScale = useFontScale()
  const sides = useSideInsetPadding()
  const open = useShelfOpener(href)
  const contentWidth = useContentAreaWidth()
  // Cells beyond the edge of the screen are rendered after the first frame
  const drawsAll = useDeferredValue(true, false)
  const { coverWidth, cellWidth, wholeCaption } = posterShelfSizing({
    contentWidth,
    leadingInset,
    fontScale,
  })
  useCoverPrefetch(books, coverWidth)
  if (!books.length && !emptyMessage) return null

  const shape = shelfBoxOf(books.map(homeBookKindForBook)) === 'square' ? 'square' : 'cover'
  const titleLines = posterTitleLines(books.map(mainTitleOf), coverWidth, fontScale)
  const drawn = drawsAll ? books : books.slice(0, Math.ceil(contentWidth / cellWidth))
  return (
    <View style={{ gap: metrics.headingToCardGap }}>
      <ShelfHeading label={label} onPress={open} metrics={metrics} count={count} syncedLabel={syncedLabel} />
      {books.length ? (
        <ShelfScroller
          label={`${label} books`}
          className="snap-x snap-mandatory scroll-ps-6"
          paddingStart={SHELF_PAGE_PADDING + leadingInset}
          paddingEnd={SHELF_PAGE_PADDING}
          contentStyle={{ gap: POSTER_GAP, alignItems: 'flex-start' }}
          snapInterval={cellWidth + POSTER_GAP}
          firstKey={books[0]?.uuid}
        >
          {drawn.map((book) => (
            <View key={book.uuid} role="listitem" className="snap-start">
              <HomeBookCell
                book={book}
                width={cellWidth}
                coverWidth={coverWidth}
                shape={shape}
                titleLines={titleLines}
                wholeCaption={wholeCaption}
                subtitle={showAuthor ? undefined : null}
                eyebrow={eyebrowFor && (eyebrowFor(book) ?? '')}
              />
            </View>
          ))}
        </ShelfScroller>
      ) : (
        <View style={sides}>
          <Text variant="muted" style={{ fontSize: 15, paddingLeft: leadingInset }}>
            {emptyMessage}
          </Text>
        </View>
      )}
    </View>
  )
})

export function HomeShelvesSkeleton() {
  const { shelfRowGap, headingMinHeight, headingToCardGap, leadingInset, gap } = useHomeShelfMetrics()
  const { thumbnailWidth: width, thumbnailHeight: height } = homeShelfCoverSize(useWindowDimensions().width)
  return (
    <View
      role="progressbar"
      accessibilityLabel="Loading library"
      className="overflow-hidden opacity-80 motion-safe:animate-pulse"
      style={{ gap: shelfRowGap, paddingLeft: leadingInset }}
    >
      {[0, 1, 2].map((shelf) => (
        <View key={shelf} style={{ gap: headingToCardGap }}>
          <View className="justify-center" style={{ minHeight: headingMinHeight }}>
            <View className="bg-muted-foreground/20 h-5 w-40 rounded-md" />
          </View>
          <View className="flex-row" style={{ gap }}>
            {[0, 1, 2, 3].map((block) => (
              <View key={block} className="bg-muted-foreground/20 rounded-lg" style={{ width, height }} />
            ))}
          </View>
        </View>
      ))}
    </View>
  )
}
