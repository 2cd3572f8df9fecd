import { Pressable, View } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { useSideInsetPadding } from '#app/ui/layout/layout.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import type { ShelfMetrics } from './shelf-metrics.ts'

type Props = {
  label: string
  /** Opens all of the shelf's books. */
  onPress?: () => void
  metrics: ShelfMetrics
  /** Not shown on Android. */
  count?: number
  syncedLabel?: string
}

const slugOf = (label: string) =>
  label
    .toLowerCase()
    .replace(/[^a-z\d]+/g, '-')
    .replace(/^-|-$/g, '')

export function ShelfHeading({ label, onPress, metrics, count, syncedLabel }: Props) {
  const sides = useSideInsetPadding()
  const showsCount = count !== undefined && !IS_ANDROID
  const arrow = IS_ANDROID ? (
    <View className="bg-secondary size-8 items-center justify-center rounded-full">
      <Icon name="arrow.right" size={20} />
    </View>
  ) : (
    <Icon name="chevron.right" size={showsCount ? 14 : 16} className="text-muted-foreground" />
  )
  const row = (
    <View
      className="flex-row items-center gap-1.5"
      style={{ minHeight: metrics.headingMinHeight, paddingLeft: metrics.leadingInset }}
    >
      <Text
        role="heading"
        aria-level={2}
        numberOfLines={1}
        className={cn('shrink font-bold', !IS_ANDROID && 'tracking-tight')}
        style={{ fontSize: showsCount || IS_ANDROID ? 20 : 17, lineHeight: 26 }}
      >
        {label}
      </Text>
      {syncedLabel && (
        <Icon
          name="arrow.triangle.2.circlepath"
          size={14}
          className="text-muted-foreground"
          accessibilityLabel={syncedLabel}
        />
      )}
      {showsCount && onPress && arrow}
      <View className="flex-1" />
      {showsCount ? (
        <Text variant="muted" style={{ fontSize: 15 }}>
          {count}
        </Text>
      ) : (
        onPress && arrow
      )}
    </View>
  )
  if (!onPress) return <View style={sides}>{row}</View>
  const slop = Math.max(0, Math.round((44 - metrics.headingMinHeight) / 2))
  return (
    <Pressable
      role="button"
      accessibilityLabel={`See all ${label}`}
      accessibilityHint="Open this shelf"
      testID={`shelf-see-all-${slugOf(label)}`}
      hitSlop={{ left: 16, right: 16, top: slop, bottom: slop }}
      className="active:opacity-60"
      style={sides}
      onPress={onPress}
    >
      {row}
    </Pressable>
  )
}
