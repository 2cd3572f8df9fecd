import { Pressable, View } from 'react-native'
import { runSummaryLine } from '#app/features/history/series-run.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { BookThumbnailImage } from '#app/features/shelves/book-thumbnail.tsx'
import type { HomeSeriesCard } from '#app/features/shelves/cards/series-cards.ts'
import { SeriesRunStrip } from '#app/features/shelves/cards/series-run-strip.tsx'
import { SHELF_PAGE_PADDING } from '#app/features/shelves/metrics.ts'
import { ShelfScroller } from '#app/features/shelves/shelf-scroller.tsx'
import { useHomeShelfMetrics } from '#app/features/shelves/use-metrics.ts'
import { ShelfHeading } from '#app/ui/covers/shelf-heading.tsx'
import { homeShelfCoverSize } from '#app/ui/covers/shelf-metrics.ts'
import { useContentAreaWidth } from '#app/ui/layout/layout.tsx'
import { Text } from '#app/ui/text/text.tsx'

export function SeriesShelf({ label, cards }: { label: string; cards: readonly HomeSeriesCard[] }) {
  const { tabPush } = useTabRouter()
  const metrics = useHomeShelfMetrics()
  const { thumbnailWidth: width, gap } = homeShelfCoverSize(useContentAreaWidth())
  if (!cards.length) return null
  return (
    <View style={{ gap: metrics.headingToCardGap }}>
      <ShelfHeading label={label} metrics={metrics} count={cards.length} />
      <ShelfScroller
        role="group"
        label={`${label} series`}
        paddingStart={SHELF_PAGE_PADDING + metrics.leadingInset}
        paddingEnd={SHELF_PAGE_PADDING + metrics.trailingInset}
        contentStyle={{ gap }}
      >
        {cards.map(({ key, name, seriesUuid, run, book }) => (
          <Pressable
            key={key}
            testID={`your-series-card-${key}`}
            role="button"
            accessibilityLabel={`${name}, ${runSummaryLine(run)}`}
            accessibilityHint="Open series"
            className="gap-1 active:opacity-70"
            style={{ width }}
            onPress={() => tabPush(`series/${seriesUuid}?name=${encodeURIComponent(name)}`)}
          >
            <BookThumbnailImage book={book} width={width} className="mb-1" />
            <SeriesRunStrip run={run} />
            <Text numberOfLines={1} className="font-medium" style={{ fontSize: 13, lineHeight: 16 }}>
              {name}
            </Text>
            <Text numberOfLines={1} variant="muted" style={{ fontSize: 12, lineHeight: 16 }}>
              {runSummaryLine(run)}
            </Text>
          </Pressable>
        ))}
      </ShelfScroller>
    </View>
  )
}
