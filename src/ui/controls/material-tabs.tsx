import { useLayoutEffect, useRef, useState } from 'react'
import { Platform, Pressable, ScrollView, StyleSheet, View, type ScrollViewInstance } from 'react-native'
import Animated, {
  Easing,
  useAnimatedStyle,
  useReducedMotion,
  useSharedValue,
  withTiming,
} from 'react-native-reanimated'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { arrowKeys } from './arrow-keys.ts'

type Span = { x: number; width: number }
const SLIDE = { duration: 250, easing: Easing.bezier(0.2, 0, 0, 1) }

function withSpan(spans: readonly (Span | undefined)[], index: number, { x, width }: Span) {
  const known = spans[index]
  if (known?.x === x && known.width === width) return spans
  const next = [...spans]
  next[index] = { x, width }
  return next
}

/**
 * Returns the offset of a row's left end, because a browser counts the offsets of a right-to-left row from its right
 * end.
 */
function offsetOfLeftEnd(row: unknown) {
  if (Platform.OS !== 'web') return 0
  const { clientWidth, scrollWidth } = row as HTMLElement
  return getComputedStyle(row as HTMLElement).direction === 'rtl' ? clientWidth - scrollWidth : 0
}

/** A row of tabs whose underline slides to the chosen one. */
export function MaterialTabs({
  labels,
  selectedIndex,
  onChange,
  accessibilityLabel,
}: {
  labels: readonly string[]
  selectedIndex: number
  onChange: (index: number) => void
  accessibilityLabel?: string
}) {
  const selected = Math.min(Math.max(selectedIndex, 0), labels.length - 1)
  const [rowWidth, setRowWidth] = useState(0)
  const [tabs, setTabs] = useState<readonly (Span | undefined)[]>([])
  const scroll = useRef<ScrollViewInstance>(null)
  const placed = useRef(false)
  const reducedMotion = useReducedMotion()
  const x = useSharedValue(0)
  const width = useSharedValue(0)

  const tab = tabs[selected]
  useLayoutEffect(() => {
    if (!tab) return
    const slides = placed.current && !reducedMotion
    x.set(slides ? withTiming(tab.x, SLIDE) : tab.x)
    width.set(slides ? withTiming(tab.width, SLIDE) : tab.width)
    placed.current = true
    if (rowWidth && scroll.current)
      scroll.current.scrollTo({
        x: Math.max(0, tab.x - (rowWidth - tab.width) / 2) + offsetOfLeftEnd(scroll.current),
        animated: !reducedMotion,
      })
  }, [tab, rowWidth, reducedMotion, x, width])
  const indicator = useAnimatedStyle(() => ({ width: width.get(), transform: [{ translateX: x.get() }] }))

  return (
    <View>
      <ScrollView
        ref={scroll}
        horizontal
        showsHorizontalScrollIndicator={false}
        className="grow-0"
        contentContainerClassName="min-w-full"
        onLayout={({ nativeEvent }) => setRowWidth(nativeEvent.layout.width)}
      >
        <View
          role="tablist"
          accessibilityLabel={accessibilityLabel}
          className="grow flex-row"
          {...arrowKeys(selected, labels.length, onChange)}
        >
          {labels.map((label, index) => (
            <Pressable
              key={label}
              role="tab"
              aria-selected={index === selected}
              accessibilityLabel={label}
              tabIndex={index === selected ? 0 : -1}
              android_ripple={{ color: 'rgba(128, 128, 128, 0.2)' }}
              onPress={() => index !== selected && onChange(index)}
              onLayout={({ nativeEvent }) => setTabs((spans) => withSpan(spans, index, nativeEvent.layout))}
              className="active:bg-secondary/60 h-12 grow items-center justify-center px-4 -outline-offset-2"
            >
              <Text
                numberOfLines={1}
                className={cn(
                  'text-sm font-medium',
                  index === selected ? 'text-primary' : 'text-m3-on-surface-variant',
                )}
              >
                {label}
              </Text>
            </Pressable>
          ))}
          <Animated.View
            pointerEvents="none"
            className="bg-primary absolute bottom-0 left-0 h-0.5"
            style={indicator}
          />
        </View>
      </ScrollView>
      <View className="bg-m3-outline-variant" style={{ height: StyleSheet.hairlineWidth }} />
    </View>
  )
}
