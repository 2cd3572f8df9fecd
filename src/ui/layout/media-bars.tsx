import { Pressable, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { GlassCardBar } from '#app/ui/theme/glass.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { AndroidHeaderIconButton } from './header-icon-button.tsx'
import { noFocusByMouse } from './screen-keys.ts'

export type MediaHeaderItem = {
  type: 'button' | 'menu'
  label?: string
  icon?: { type: string; name: string }
  accessibilityLabel?: string
  onPress?: () => void
  selected?: boolean
  tintColor?: string
}
export type MediaHeaderItems = { left: readonly MediaHeaderItem[]; right: readonly MediaHeaderItem[] }

const RAIL_BUTTON_SIZE = 44
const RAIL_CAPSULE_PADDING = 4
const RAIL_GAP = 8

export const headerButton = (
  label: string,
  symbol: string,
  accessibilityLabel: string,
  onPress: () => void,
): MediaHeaderItem => ({
  type: 'button',
  label,
  icon: { type: 'sfSymbol', name: symbol },
  accessibilityLabel,
  onPress,
})

const symbolButtons = (items: readonly MediaHeaderItem[]) =>
  items.flatMap(({ type, icon, label, accessibilityLabel, onPress, selected, tintColor }, index) =>
    type === 'button' && icon?.type === 'sfSymbol' && onPress
      ? [
          {
            key: `${label ?? 'item'}-${index}`,
            symbol: icon.name,
            label: accessibilityLabel ?? label ?? '',
            onPress,
            selected,
            tintColor,
          },
        ]
      : [],
  )

function AndroidMediaBar({ left, right }: MediaHeaderItems) {
  const insets = useSafeAreaInsets()
  const groups = Object.entries({ left: symbolButtons(left), right: symbolButtons(right) })
  if (groups.every(([, buttons]) => !buttons.length)) return null
  return (
    <View
      className="bg-m3-surface-container absolute inset-x-0 top-0 flex-row justify-between pb-1"
      style={{ paddingTop: insets.top + 4, paddingLeft: insets.left + 4, paddingRight: insets.right + 4 }}
    >
      {groups.map(([side, buttons]) => (
        <View key={side} className="flex-row">
          {buttons.map(({ key, symbol, label, onPress }) => (
            <AndroidHeaderIconButton key={key} icon={symbol} accessibilityLabel={label} onPress={onPress} />
          ))}
        </View>
      ))}
    </View>
  )
}

function Capsule({ items, vertical = false }: { items: readonly MediaHeaderItem[]; vertical?: boolean }) {
  const buttons = symbolButtons(items)
  if (!buttons.length) return null
  // In the header the buttons are lower, so that the capsule ends above the page's first line
  const height = vertical ? RAIL_BUTTON_SIZE : 38
  return (
    <GlassCardBar
      className={cn('pointer-events-auto items-center', !vertical && 'flex-row')}
      style={vertical && { padding: RAIL_CAPSULE_PADDING }}
    >
      {buttons.map(({ key, symbol, label, onPress, selected, tintColor }) => (
        <Pressable
          key={key}
          role="button"
          accessibilityLabel={label}
          aria-current={selected}
          onPress={onPress}
          hitSlop={3}
          className="hover:bg-foreground/8 items-center justify-center rounded-full -outline-offset-2 active:scale-95 active:opacity-90"
          style={{ width: RAIL_BUTTON_SIZE, height }}
        >
          <Icon name={symbol} size={vertical ? 20 : 22} color={tintColor} />
        </Pressable>
      ))}
    </GlassCardBar>
  )
}

/** Takes the place of a native header, which the browser lacks. */
function FloatingMediaBar({ left, right }: MediaHeaderItems) {
  const insets = useSafeAreaInsets()
  return (
    <View
      role="toolbar"
      {...noFocusByMouse}
      className="pointer-events-none absolute flex-row"
      style={{ top: insets.top + 4, left: insets.left + 12, right: insets.right + 12 }}
    >
      <Capsule items={left} />
      <View className="flex-1" />
      <Capsule items={right} />
    </View>
  )
}

/** The buttons at the top of a screen that shows a book. */
export const MediaBar = IS_ANDROID ? AndroidMediaBar : FloatingMediaBar

export function DuoVoduroSideRail({
  top,
  bottom,
}: {
  top: readonly MediaHeaderItem[]
  bottom: readonly MediaHeaderItem[]
}) {
  const insets = useSafeAreaInsets()
  return (
    <View
      testID="duo-reader-side-rail"
      className="pointer-events-none absolute"
      style={{ top: insets.top + RAIL_GAP, right: insets.right + RAIL_GAP, gap: RAIL_GAP }}
    >
      <Capsule items={top} vertical />
      <Capsule items={bottom} vertical />
    </View>
  )
}
