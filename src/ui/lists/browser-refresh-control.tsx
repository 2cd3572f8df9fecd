import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { ActivityIndicator, View, type HostInstance, type RefreshControlProps } from 'react-native'
import { Text } from '#app/ui/text/text.tsx'
import { createPull } from './pull-gesture.ts'

/**
 * Adds pull to refresh, which React Native lacks in the browser. A scroll view is the child of its control; a recycling
 * list renders the control inside, above its rows.
 */
export function BrowserRefreshControl({
  refreshing,
  onRefresh,
  tintColor,
  title,
  titleColor,
  progressViewOffset = 0,
  enabled = true,
  style,
  children,
}: RefreshControlProps) {
  const self = useRef<HostInstance>(null)
  const [pulled, setPulled] = useState(0)
  const refresh = useEffectEvent(() => onRefresh?.())
  const wraps = children !== undefined
  useEffect(() => {
    const own = self.current as unknown as HTMLElement
    const scroller = wraps ? own.firstElementChild : own.parentElement
    if (!enabled || refreshing || !(scroller instanceof HTMLElement)) return
    return createPull(scroller, setPulled, () => refresh())
  }, [wraps, enabled, refreshing])

  const shown = refreshing ? 1 : pulled
  const spinner = (
    <View
      pointerEvents="none"
      accessibilityLiveRegion="polite"
      className="absolute inset-x-0 top-0 z-10 items-center"
      style={{ top: progressViewOffset, opacity: shown, transform: [{ translateY: shown * 16 - 8 }] }}
    >
      {shown > 0 && (
        <View className="bg-popover flex-row items-center gap-2 rounded-full px-4 py-2 shadow-md">
          <ActivityIndicator size="small" color={tintColor} animating={refreshing} hidesWhenStopped={false} />
          {refreshing && (
            <Text className="text-sm" style={{ color: titleColor }}>
              {title}
            </Text>
          )}
        </View>
      )}
    </View>
  )
  return wraps ? (
    <View ref={self} style={style}>
      {children}
      {spinner}
    </View>
  ) : (
    <View ref={self} className="sticky top-0 z-10 h-0">
      {spinner}
    </View>
  )
}
