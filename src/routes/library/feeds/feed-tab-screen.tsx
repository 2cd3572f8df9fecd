import { useMemo, useState } from 'react'
import { ScrollView, View } from 'react-native'
import { EMPTY_BOOKS } from '#app/database/books/book-query.ts'
import { useListPodcastBooksQuery, useListSerialBooksQuery } from '#app/features/library/index-endpoints.ts'
import { useHomeSearch } from '#app/features/navigation/search.tsx'
import { MiniPlayerSpacer } from '#app/features/player/mini/mini-player-height.tsx'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { HomeBookCell } from '#app/features/shelves/book-cell.tsx'
import { GridHeading } from '#app/features/shelves/grids/book-grid.tsx'
import { CatalogEmptyStateCard } from '#app/features/shelves/grids/catalog-list.tsx'
import { CapsuleMenuButton } from '#app/features/shelves/grids/filter-bar.tsx'
import { GRID_ROW_GAP } from '#app/features/shelves/metrics.ts'
import { useBookGridGeometry } from '#app/features/shelves/use-metrics.ts'
import { FilterChip } from '#app/ui/controls/filter-chip.tsx'
import { Switch } from '#app/ui/controls/switch.tsx'
import { useSideInsetPadding } from '#app/ui/layout/layout.tsx'
import { ChoiceMenu } from '#app/ui/menus/choice-menu.tsx'
import { Text } from '#app/ui/text/text.tsx'
import {
  FEED_SORT_OPTIONS,
  feedEmptyTexts,
  type FeedFilter,
  type FeedKind,
  feedPageBooks,
  type FeedSort,
  PODCAST_FILTER_OPTIONS,
  SERIAL_FILTER_OPTIONS,
} from './feed-books.ts'
import { FeedMetaRow } from './feed-meta-row.tsx'

function PaidOnlyRow() {
  const { preferences, update } = useSettings()
  return (
    <View className="flex-row items-center gap-3 py-1">
      <View className="flex-1">
        <Text className="font-medium">Paid Patreon Only</Text>
        <Text variant="muted" className="text-sm">
          Hide creators you follow for free.
        </Text>
      </View>
      <Switch
        testID="serials-paid-only"
        accessibilityLabel="Paid Patreon Only"
        accessibilityHint="Shows only the Patreon creators you pay"
        checked={preferences.patreonPaidOnly}
        onCheckedChange={(value) => update({ name: 'patreonPaidOnly', value }).unwrap()}
      />
    </View>
  )
}

function FeedTabScreen({ kind }: { kind: FeedKind }) {
  const isSerials = kind === 'serials'
  const [sort, setSort] = useState<FeedSort>('recent')
  const [filter, setFilter] = useState<FeedFilter>('all')
  const search = useHomeSearch().trim()
  const serials = useListSerialBooksQuery(undefined, { skip: !isSerials })
  const podcasts = useListPodcastBooksQuery(undefined, { skip: isSerials })
  const { data = EMPTY_BOOKS, isLoading } = isSerials ? serials : podcasts
  const { showPatreon, patreonPaidOnly } = useSettings().preferences
  const books = useMemo(() => feedPageBooks(data, { sort, filter, search }), [data, sort, filter, search])
  const { numColumns, coverWidth, horizontalPadding } = useBookGridGeometry()
  const sortLabel = FEED_SORT_OPTIONS.find(({ value }) => value === sort)!.label
  return (
    <ScrollView
      contentInsetAdjustmentBehavior="automatic"
      style={{ flex: 1, ...useSideInsetPadding() }}
      contentContainerStyle={{ paddingHorizontal: horizontalPadding, paddingTop: 8 }}
    >
      <View className="gap-2 px-2">
        <View className="flex-row flex-wrap items-center gap-2">
          {(isSerials ? SERIAL_FILTER_OPTIONS : PODCAST_FILTER_OPTIONS).map(({ label, value }) => (
            <FilterChip
              key={value}
              label={label}
              selected={value === filter}
              onPress={() => setFilter(value)}
            />
          ))}
          <View className="ms-auto">
            <ChoiceMenu options={FEED_SORT_OPTIONS} selected={sort} onSelect={setSort}>
              <CapsuleMenuButton title={sortLabel} accessibilityLabel={`Sort ${kind}: ${sortLabel}`} />
            </ChoiceMenu>
          </View>
        </View>
        {isSerials && showPatreon && filter !== 'royalroad' && <PaidOnlyRow />}
        <GridHeading label={isSerials ? 'Serials' : 'Shows'} count={books.length} />
        {!books.length && !isLoading && (
          <CatalogEmptyStateCard
            {...feedEmptyTexts(kind, {
              search,
              isFiltered: data.length > 0,
              hidesFreeCreators: showPatreon && patreonPaidOnly,
            })}
          />
        )}
      </View>
      <View role="list" aria-label={isSerials ? 'Serials' : 'Shows'} className="flex-row flex-wrap">
        {books.map((book) => (
          <View
            key={book.uuid}
            role="listitem"
            className="items-center"
            style={{ width: `${100 / numColumns}%`, paddingVertical: GRID_ROW_GAP / 2 }}
          >
            <HomeBookCell
              book={book}
              width={coverWidth}
              shape="square"
              subtitle={null}
              meta={<FeedMetaRow book={book} />}
            />
          </View>
        ))}
      </View>
      <MiniPlayerSpacer />
    </ScrollView>
  )
}

export const SerialsTab = () => <FeedTabScreen kind="serials" />
export const PodcastsTab = () => <FeedTabScreen kind="podcasts" />
