import type { ReactNode } from 'react'
import { Pressable, View } from 'react-native'
import { badgeForeground } from '#app/database/servers/server-colors.ts'
import type { SourceShelves } from '#app/database/shelves/source-shelves.ts'
import { ServerPicture } from '#app/features/covers/server-picture.tsx'
import { formatBytes } from '#app/features/library/format-texts.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { BookThumbnailImage } from '#app/features/shelves/book-thumbnail.tsx'
import { SHELF_PAGE_PADDING } from '#app/features/shelves/metrics.ts'
import { ShelfScroller } from '#app/features/shelves/shelf-scroller.tsx'
import { useHomeShelfMetrics } from '#app/features/shelves/use-metrics.ts'
import { countOf } from '#app/lib/text/format.ts'
import { coverHeightForWidth } from '#app/ui/covers/cover-metrics.ts'
import { ShelfHeading } from '#app/ui/covers/shelf-heading.tsx'
import { homeShelfCoverSize } from '#app/ui/covers/shelf-metrics.ts'
import { useContentAreaWidth } from '#app/ui/layout/layout.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { initials, sourceStorageParts } from './source-layouts.ts'

const STACK_COVERS = 3
const STACK_OFFSET_SHARE = 0.14
const STORAGE_OPACITIES = [1, 0.6, 0.32]

function ShelfRow({
  label,
  count,
  gap = 14,
  children,
}: {
  label: string
  count: number
  gap?: number
  children: ReactNode
}) {
  const metrics = useHomeShelfMetrics()
  return (
    <View style={{ gap: metrics.headingToCardGap }}>
      <ShelfHeading label={label} count={count} metrics={metrics} />
      <ShelfScroller
        label={label}
        role="group"
        paddingStart={SHELF_PAGE_PADDING + metrics.leadingInset}
        paddingEnd={SHELF_PAGE_PADDING}
        contentStyle={{ gap, alignItems: 'flex-start' }}
      >
        {children}
      </ShelfScroller>
    </View>
  )
}

/** Opens the page of a series, a creator or a tag. */
function ShelfButton({
  route,
  item,
  hint,
  className,
  children,
}: {
  route: 'series' | 'author' | 'narrator' | 'tag'
  item: { uuid: string; name: string; count: number }
  hint?: string
  className?: string
  children: ReactNode
}) {
  const { tabPush } = useTabRouter()
  return (
    <Pressable
      role="button"
      accessibilityLabel={`${item.name}, ${countOf(item.count, 'book')}`}
      accessibilityHint={hint}
      className={cn('hover:opacity-90 active:opacity-60', className)}
      onPress={() => tabPush(`${route}/${item.uuid}?name=${encodeURIComponent(item.name)}`)}
    >
      {children}
    </Pressable>
  )
}

export function SourceSeriesShelf({ label, series }: { label: string; series: SourceShelves['series'] }) {
  const width = homeShelfCoverSize(useContentAreaWidth()).thumbnailWidth
  const offset = Math.round(width * STACK_OFFSET_SHARE)
  const shown = series.filter(({ books }) => books.length > 0)
  if (!shown.length) return null
  return (
    <ShelfRow label={label} count={shown.length}>
      {shown.map((item) => {
        const covers = item.books.slice(0, STACK_COVERS)
        return (
          <ShelfButton key={item.uuid} route="series" item={item} hint="Opens the series">
            <View style={{ width: width + offset * (covers.length - 1) }}>
              <View className="mb-2" style={{ height: coverHeightForWidth(width) }}>
                {covers.map((book, at) => (
                  <View
                    key={book.uuid}
                    className="absolute drop-shadow-sm"
                    style={{ left: at * offset, zIndex: STACK_COVERS - at, opacity: at ? 0.92 : 1 }}
                  >
                    <BookThumbnailImage book={book} width={width} />
                  </View>
                ))}
              </View>
              <Text numberOfLines={1} className="text-sm font-semibold">
                {item.name}
              </Text>
              <Text numberOfLines={1} variant="muted" className="text-xs">
                {countOf(item.count, 'book')}
              </Text>
            </View>
          </ShelfButton>
        )
      })}
    </ShelfRow>
  )
}

export const SourceCreatorsShelf = ({
  label,
  creators,
  kind,
  color,
}: {
  label: string
  creators: SourceShelves['authors']
  kind: 'author' | 'narrator'
  color: string
}) =>
  creators.length > 0 && (
    <ShelfRow label={label} count={creators.length}>
      {creators.map((creator) => (
        <ShelfButton key={creator.uuid} route={kind} item={creator} className="w-20 items-center gap-1.5">
          <View
            className="size-18 items-center justify-center overflow-hidden rounded-full"
            style={{ backgroundColor: color }}
          >
            {/* The initials stay under the photo, in case it doesn't load */}
            <Text className="text-2xl font-semibold" style={{ color: badgeForeground(color) }}>
              {initials(creator.name)}
            </Text>
            {!!creator.imageUrl && (
              <ServerPicture uri={creator.imageUrl} style={{ position: 'absolute', inset: 0 }} />
            )}
          </View>
          <Text numberOfLines={2} className="text-center text-xs font-medium">
            {creator.name}
          </Text>
        </ShelfButton>
      ))}
    </ShelfRow>
  )

export const SourceGenreChips = ({ label, genres }: { label: string; genres: SourceShelves['genres'] }) =>
  genres.length >= 2 && (
    <ShelfRow label={label} count={genres.length} gap={8}>
      {genres.map((genre) => (
        <ShelfButton
          key={genre.uuid}
          route="tag"
          item={genre}
          className="bg-secondary min-h-11 max-w-64 justify-center rounded-full px-4"
        >
          <Text numberOfLines={1} className="text-sm font-semibold">
            {genre.name}
          </Text>
        </ShelfButton>
      ))}
    </ShelfRow>
  )

export function SourceStorageBar({ storage, color }: { storage: SourceShelves['storage']; color: string }) {
  const { total, parts } = sourceStorageParts(storage)
  if (total <= 0) return null
  const segments = parts.map(({ key, label, bytes, share }, at) => ({
    key,
    share,
    legend: `${label} ${formatBytes(bytes)}`,
    fill: { backgroundColor: color, opacity: STORAGE_OPACITIES[at] },
  }))
  return (
    <View
      role="img"
      accessibilityLabel={`On this device: ${formatBytes(total)}. ${segments.map(({ legend }) => legend).join(', ')}`}
      className="gap-2 pt-2"
    >
      <View className="flex-row justify-between">
        <Text className="text-sm font-medium">On This Device</Text>
        <Text variant="muted" className="text-sm tabular-nums">
          {formatBytes(total)}
        </Text>
      </View>
      <View className="bg-muted h-2 flex-row gap-0.5 overflow-hidden rounded-full">
        {segments.map(({ key, share, fill }) => (
          <View key={key} style={{ flexGrow: share, flexBasis: 0, minWidth: 4, ...fill }} />
        ))}
      </View>
      <View className="flex-row flex-wrap gap-x-4 gap-y-1">
        {segments.map(({ key, legend, fill }) => (
          <View key={key} className="flex-row items-center gap-1.5">
            <View className="size-2 rounded-full" style={fill} />
            <Text variant="muted" className="text-xs">
              {legend}
            </Text>
          </View>
        ))}
      </View>
    </View>
  )
}
