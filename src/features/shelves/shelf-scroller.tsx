import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { Pressable, ScrollView, type ScrollViewInstance, View, type ViewStyle } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { DRAWN_BY_BROWSER } from '#app/platform/system.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { SHELF_PAGE_PADDING } from './metrics.ts'

/** Only visible with a mouse, which can't swipe. With the keyboard, moving the focus scrolls. */
function PageButton({ side, onPress }: { side: 'start' | 'end'; onPress: () => void }) {
  return (
    <Pressable
      aria-hidden
      tabIndex={-1}
      onPress={onPress}
      className={cn(
        'bg-background/90 border-border absolute top-[35%] z-20 hidden size-10 items-center justify-center rounded-full border opacity-0 shadow-md transition-opacity group-hover/shelf:opacity-100 pointer-fine:flex',
        side === 'start' ? 'start-2' : 'end-2',
      )}
    >
      <Icon
        name={side === 'start' ? 'chevron.left' : 'chevron.right'}
        size={20}
        className="text-foreground"
      />
    </Pressable>
  )
}

type Props = {
  label: string
  role?: 'list' | 'group'
  children: ReactNode
  paddingStart: number
  paddingEnd: number
  contentStyle?: ViewStyle
  className?: string
  /** The row stops at multiples of this. */
  snapInterval?: number
  /** How far the paging buttons scroll. By default, most of the visible width. */
  pageWidth?: number
  /** Identifies the first item. A row that is scrolled to its start stays there when this changes. */
  firstKey?: string
  /** Receives the distance from the row's start, which is its right end in right-to-left writing. */
  onOffset?: (offset: number) => void
}

/** On a right-to-left page, browsers count the offsets of a row from 0 down. */
const signOfOffsets = () => (DRAWN_BY_BROWSER && getComputedStyle(document.body).direction === 'rtl' ? -1 : 1)

/** Vertical room for the ring around a focused book: a scrolling row cuts off whatever exceeds its height. */
const RING = 6

/** Scrolls a focused book fully into view. Otherwise the row would snap back and leave half of it outside. */
function scrollFullyIntoView({ target }: { target: unknown }) {
  const focused = target as HTMLElement
  if (!DRAWN_BY_BROWSER || !focused.matches(':focus-visible')) return
  const item = focused.closest('[role=listitem]') ?? focused
  const { left, right } = item.getBoundingClientRect()
  if (left < 0 || right > innerWidth) item.scrollIntoView({ inline: 'start', block: 'nearest' })
}

/** A horizontally scrolling row from one edge of the screen to the other. */
export function ShelfScroller({
  label,
  role = 'list',
  children,
  paddingStart,
  paddingEnd,
  contentStyle,
  className,
  snapInterval,
  pageWidth,
  firstKey,
  onOffset,
}: Props) {
  const insets = useSafeAreaInsets()
  const scroller = useRef<ScrollViewInstance>(null)
  const extent = useRef({ offset: 0, width: 0, contentWidth: 0 })
  const [hasMoreBefore, setHasMoreBefore] = useState(false)
  const [hasMoreAfter, setHasMoreAfter] = useState(false)
  function updateExtent(change: Partial<typeof extent.current>) {
    const { offset, width, contentWidth } = Object.assign(extent.current, change)
    setHasMoreBefore(offset >= 2)
    setHasMoreAfter(contentWidth - width - offset > 2)
  }
  const shownFirst = useRef(firstKey)
  useLayoutEffect(() => {
    // The browser keeps the item that it has snapped to in place, which would leave a new first item outside
    if (shownFirst.current !== firstKey && extent.current.offset < 2)
      scroller.current?.scrollTo({ x: 0, animated: false })
    shownFirst.current = firstKey
  }, [firstKey])
  const page = (direction: number) => {
    const snap = snapInterval ?? 1
    const { offset, width } = extent.current
    const target = Math.round((offset + direction * (pageWidth ?? width * 0.8)) / snap) * snap
    scroller.current?.scrollTo({ x: target * signOfOffsets(), animated: true })
  }
  return (
    <View
      className="group/shelf"
      style={{ marginHorizontal: -SHELF_PAGE_PADDING }}
      onFocus={scrollFullyIntoView}
    >
      <ScrollView
        ref={scroller}
        style={{ marginVertical: -RING }}
        horizontal
        role={role}
        accessibilityLabel={label}
        className={className}
        showsHorizontalScrollIndicator={false}
        directionalLockEnabled
        decelerationRate="fast"
        snapToInterval={snapInterval}
        scrollEventThrottle={16}
        contentContainerStyle={{
          paddingLeft: paddingStart + insets.left,
          paddingRight: paddingEnd + insets.right,
          paddingVertical: RING,
          ...contentStyle,
        }}
        onLayout={({ nativeEvent }) => updateExtent({ width: nativeEvent.layout.width })}
        onContentSizeChange={(contentWidth) => updateExtent({ contentWidth })}
        onScroll={({
          nativeEvent: {
            contentOffset: { x },
          },
        }) => {
          const offset = x * signOfOffsets()
          updateExtent({ offset })
          onOffset?.(offset)
        }}
      >
        {children}
      </ScrollView>
      {hasMoreBefore && <PageButton side="start" onPress={() => page(-1)} />}
      {hasMoreAfter && <PageButton side="end" onPress={() => page(1)} />}
    </View>
  )
}
