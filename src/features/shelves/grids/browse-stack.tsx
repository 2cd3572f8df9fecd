import { LegendList, type LegendListProps } from '@legendapp/list/react-native'
import { uniqBy } from 'es-toolkit/array'
import { router, useLocalSearchParams, usePathname } from 'expo-router'
import { type ReactNode, useCallback, useState } from 'react'
import { ActivityIndicator, ScrollView, View } from 'react-native'
import { MiniPlayerSpacer } from '#app/features/player/mini/mini-player-height.tsx'
import { GRID_ROW_GAP } from '#app/features/shelves/metrics.ts'
import { useBookGridGeometry } from '#app/features/shelves/use-metrics.ts'
import { IN_BROWSER } from '#app/platform/system.ts'
import { ContentColumn, useSideInsetPadding } from '#app/ui/layout/layout.tsx'
import { ListItem } from '#app/ui/lists/list-item.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { BOOK_GRID_FLASH_PROPS, BOOK_LIST_FLASH_PROPS, LIST_STYLE } from '#app/ui/lists/list-tuning.ts'
import { RemoteCatalogItem, type RemoteFormats } from './remote-catalog-item.tsx'

/* Parts of the screens that browse a server's library, with several levels in one route. */

function useLevelsInPage<Level>(root: Level) {
  const [levels, setLevels] = useState<readonly Level[]>([])
  const push = useCallback((level: Level) => setLevels((below) => [...below, level]), [])
  const pop = useCallback(() => setLevels((all) => all.slice(0, -1)), [])
  return { current: levels.at(-1) ?? root, depth: levels.length, push, pop }
}

/** The levels of all pages opened since the app started, by the number in their address. */
const levelsOfPages: unknown[] = []
/**
 * Each level is a page of its own, so that its header and the browser's Back lead one level up. After a reload the
 * first level is shown.
 */
function useLevelsAsPages<Level>(root: Level) {
  const { level } = useLocalSearchParams<{ level?: string }>()
  const pathname = usePathname()
  const push = (next: Level) => router.push(`${pathname}?level=${levelsOfPages.push(next) - 1}`)
  const current = level === undefined ? undefined : (levelsOfPages[Number(level)] as Level | undefined)
  return { current: current ?? root, depth: 0, push, pop: router.back }
}

export const useBrowseStack = IN_BROWSER ? useLevelsAsPages : useLevelsInPage

type PageQuery<Row> = {
  /** Undefined while the page loads and after a failure, so that a failed page isn't skipped. */
  currentData?: { results: readonly Row[]; total: number }
  isFetching: boolean
  isError: boolean
  refetch: () => unknown
}

/** Returns the rows of all pages read so far, each once, and a function for the end of the list. */
export function usePagedRows<Row extends { id: string }>(
  page: number,
  { currentData: result, isFetching, isError, refetch }: PageQuery<Row>,
  setPage: (page: number) => void,
) {
  const [held, setHeld] = useState<{ result?: typeof result; rows: readonly Row[] }>({ rows: [] })
  if (result && result !== held.result)
    setHeld({ result, rows: uniqBy([...(page ? held.rows : []), ...result.results], ({ id }) => id) })
  function loadMore() {
    if (isFetching) return
    // Otherwise one failed page would end the list
    if (isError) void refetch()
    // An empty page ends the list, even if the total says that there are more
    else if (result?.results.length && held.rows.length < result.total) setPage(page + 1)
  }
  return { rows: held.rows, loadMore }
}

export const BrowseSpinner = () => (
  <View className="bg-background flex-1 items-center justify-center">
    <ActivityIndicator size="large" accessibilityLabel="Loading" />
  </View>
)

const ListEnd = ({ isLoading }: { isLoading: boolean }) =>
  isLoading ? <ActivityIndicator className="py-4" accessibilityLabel="Loading" /> : <MiniPlayerSpacer />

/** A scrolling page with the side padding of the browse screens. */
export function BrowsePage({ children }: { children: ReactNode }) {
  const sides = useSideInsetPadding()
  return (
    <ScrollView className="bg-background flex-1" contentInsetAdjustmentBehavior="automatic">
      <View style={sides}>
        <ContentColumn className="px-4 pt-4">{children}</ContentColumn>
      </View>
      <MiniPlayerSpacer />
    </ScrollView>
  )
}

export type BrowseCategory = { title: string; icon: string; onPress: () => void }

export const BrowseCategoryList = ({ categories }: { categories: readonly BrowseCategory[] }) => (
  <BrowsePage>
    {categories.length > 0 && (
      <ListSection>
        {categories.map(({ title, icon, onPress }, index) => (
          <ListRow key={index} title={title} icon={icon} chevron onPress={() => onPress()} />
        ))}
      </ListSection>
    )}
  </BrowsePage>
)

export type BrowseNameRow = { key: string; title: string; subtitle?: string }

export function BrowseNameList<Row extends BrowseNameRow>({
  rows,
  isLoading,
  onEndReached,
  onPress,
}: {
  rows: readonly Row[]
  isLoading: boolean
  onEndReached?: () => void
  onPress: (row: Row) => void
}) {
  const sides = useSideInsetPadding()
  if (isLoading && !rows.length) return <BrowseSpinner />
  return (
    <LegendList
      {...BOOK_LIST_FLASH_PROPS}
      data={rows}
      keyExtractor={({ key }) => key}
      maintainVisibleContentPosition={false}
      onEndReached={onEndReached}
      onEndReachedThreshold={0.5}
      ListFooterComponent={<ListEnd isLoading={isLoading} />}
      style={{ ...LIST_STYLE, ...sides }}
      contentContainerStyle={{ paddingLeft: 16, paddingRight: 16, paddingTop: 8 }}
      renderItem={({ item }) => (
        <ContentColumn>
          <ListRow title={item.title} subtitle={item.subtitle} chevron onPress={() => onPress(item)} />
        </ContentColumn>
      )}
    />
  )
}

export type BrowseCoverItem = {
  id: string
  title: string
  author?: string | null
  coverUri?: string | null
  coverHeaders?: Record<string, string>
  formats?: RemoteFormats
}
type ListSlots = Pick<
  LegendListProps,
  'onEndReached' | 'ListHeaderComponent' | 'ListEmptyComponent' | 'ListFooterComponent'
>

export function BrowseCoverGrid<Item extends BrowseCoverItem>({
  label,
  items,
  isLoading = false,
  onPress,
  shape = 'square',
  ...slots
}: ListSlots & {
  /** Names the list for screen readers. */
  label?: string
  items: readonly Item[]
  isLoading?: boolean
  onPress: (item: Item) => void
  shape?: 'square' | 'book'
}) {
  const { numColumns, coverWidth, horizontalPadding } = useBookGridGeometry()
  const sides = useSideInsetPadding()
  return (
    <LegendList
      key={numColumns}
      {...BOOK_GRID_FLASH_PROPS}
      data={items}
      extraData={coverWidth}
      numColumns={numColumns}
      keyExtractor={({ id }) => id}
      maintainVisibleContentPosition={false}
      onEndReachedThreshold={0.5}
      ListFooterComponent={<ListEnd isLoading={isLoading} />}
      {...slots}
      style={{ ...LIST_STYLE, ...sides }}
      contentContainerStyle={{ paddingLeft: horizontalPadding, paddingRight: horizontalPadding }}
      renderItem={({ item }) => (
        <ListItem list={label} className="items-center" style={{ paddingVertical: GRID_ROW_GAP / 2 }}>
          <RemoteCatalogItem
            title={item.title}
            author={item.author}
            coverUri={item.coverUri}
            coverHeaders={item.coverHeaders}
            formats={item.formats}
            shape={shape}
            squareSlot={shape === 'square'}
            width={coverWidth}
            onPress={() => onPress(item)}
          />
        </ListItem>
      )}
    />
  )
}
