import type { ReactNode } from 'react'
import { ScrollView, View } from 'react-native'
import { useMiniPlayerHeight } from '#app/features/player/mini/mini-player-height.tsx'
import { MINI_PLAYER_RESERVED_HEIGHT } from '#app/ui/layout/layout-constants.ts'
import { useSideInsetPadding } from '#app/ui/layout/layout.tsx'
import { SyncRefreshControl } from '#app/ui/lists/refresh.tsx'
import { miniPlayerReserve, SHELF_PAGE_PADDING } from './metrics.ts'
import { useHomeShelfMetrics } from './use-metrics.ts'

type Props = {
  refreshing: boolean
  onRefresh: () => unknown
  shelves: ReactNode
  header?: ReactNode
  emptyState?: ReactNode
  footer?: ReactNode
  /** Set when the content itself leaves room for the mini player. */
  fitsScreen?: boolean
  pageColor?: string
}

/** The page of every screen that is made of shelves. */
export function HomeShelvesScroll({
  refreshing,
  onRefresh,
  shelves,
  header,
  emptyState,
  footer,
  fitsScreen = false,
  pageColor,
}: Props) {
  const { shelfRowGap } = useHomeShelfMetrics()
  const sides = useSideInsetPadding()
  const reserve = miniPlayerReserve(useMiniPlayerHeight(), MINI_PLAYER_RESERVED_HEIGHT)
  const inset = (piece: ReactNode) => piece && <View style={sides}>{piece}</View>
  return (
    <ScrollView
      showsVerticalScrollIndicator={false}
      directionalLockEnabled
      contentInsetAdjustmentBehavior="automatic"
      refreshControl={<SyncRefreshControl refreshing={refreshing} onRefresh={() => void onRefresh()} />}
      style={{ flex: 1, backgroundColor: pageColor }}
      contentContainerStyle={{
        gap: shelfRowGap,
        paddingTop: 8,
        paddingHorizontal: SHELF_PAGE_PADDING,
        paddingBottom: fitsScreen ? 0 : reserve,
      }}
    >
      {inset(header)}
      {shelves}
      {inset(emptyState)}
      {inset(footer)}
    </ScrollView>
  )
}
