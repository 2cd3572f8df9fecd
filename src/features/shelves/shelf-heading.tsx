import { Pressable, View } from 'react-native'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { IS_ANDROID } from '#app/platform/system.ts'
import type { ShelfMetrics } from '#app/ui/covers/shelf-metrics.ts'
import { Icon } from '#app/ui/icon.tsx'
import { useSideInsetPadding } from '#app/ui/layout/layout.tsx'
import { Text } from '#app/ui/text.tsx'
import { cn } from '#app/ui/variants.ts'

/** Relative to the current tab. */
export type ShelfHref = string | { pathname: string; params: Record<string, string | number> }

const shelfPath = (href: ShelfHref): string =>
  typeof href === 'string'
    ? href
    : Object.entries(href.params).reduce(
        (path, [name, value]) => path.replace(`[${name}]`, encodeURIComponent(value)),
        href.pathname,
      )

export function useShelfOpener(href: ShelfHref | undefined): (() => void) | undefined {
  const { router, tab } = useTabRouter()
  return href === undefined ? undefined : () => router.push(`/${tab}/${shelfPath(href)}`)
}

type Props = {
  label: string
  iconName?: string
  onPress?: () => void
  metrics: ShelfMetrics
  count?: number
  syncedLabel?: string
}

const slugOf = (label: string) =>
  label
    .toLowerCase()
    .replace(/[^a-z\d]+/g, '-')
    .replace(/^-|-$/g, '')

export function ShelfHeading({ label, iconName, onPress, metrics, count, syncedLabel }: Props) {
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
      {iconName && !showsCount && <Icon name={iconName} size={18} />}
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
