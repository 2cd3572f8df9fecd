import { Pressable, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import type { ReaderFrame } from '#app/features/reader/use-reader-frame.ts'
import type { ReaderPlace } from '#app/features/reader/use-reader-place.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { GlassCardBar } from '#app/ui/theme/glass.tsx'
import { cn } from '#app/ui/theme/variants.ts'

/** The faint line that says where in the book the page is. */
export function PageLabel({
  page: { position, count, totalProgression, chapterTitle },
  showTitle,
  color,
  frame,
}: {
  page: ReaderPlace['page']
  showTitle: boolean
  color: string
  frame: ReaderFrame
}) {
  const insets = useSafeAreaInsets()
  const pageText = position ? `Page ${position}${count ? ` of ${count}` : ''}` : ''
  const percentage = totalProgression === null ? '' : `${Math.round(totalProgression * 100)}%`
  const title = showTitle ? chapterTitle : null
  const line = (text: string | null, className: string) => (
    <Text numberOfLines={1} className={cn('text-xs tabular-nums opacity-75', className)} style={{ color }}>
      {text}
    </Text>
  )
  if (frame.closedScreen)
    return (
      <View
        className="pointer-events-none absolute inset-x-0"
        style={{ top: frame.cameraMiddle === undefined ? 16 : frame.cameraMiddle - 7 }}
      >
        {line([title, pageText, percentage].filter(Boolean).join(' · '), 'text-center')}
      </View>
    )
  const side = (inset: number) => 40 + (frame.fullWidth ? 0 : inset)
  return (
    <View
      className="pointer-events-none absolute flex-row items-baseline gap-3"
      style={{ bottom: Math.max(insets.bottom - 20, 10), left: side(insets.left), right: side(insets.right) }}
    >
      {line(pageText, 'min-w-fit flex-1')}
      {line(title, 'shrink text-xs font-medium opacity-75')}
      {line(percentage, 'min-w-fit flex-1 text-right')}
    </View>
  )
}

/** With the air above it. */
export const WAY_BACK_HEIGHT = 56

export function WayBackButton({ spot, top, onPress }: { spot: Locator; top: number; onPress: () => void }) {
  const name = spot.locations?.position ? `p. ${spot.locations.position}` : spot.title
  return (
    <GlassCardBar className="absolute max-w-4/5 self-center" style={{ top }}>
      <Button variant="ghost" accessibilityLabel="Go back to where you were reading" onPress={onPress}>
        <Icon name="arrow.uturn.left" size={18} />
        <Text numberOfLines={1}>{name ? `Back to ${name}` : 'Back'}</Text>
      </Button>
    </GlassCardBar>
  )
}

/** For those who can't tap the page. It shows only while it has the focus. */
export const MenusButton = ({ menusUp, onPress }: { menusUp: boolean; onPress: () => void }) => (
  <Pressable
    role="button"
    aria-expanded={menusUp}
    onPress={onPress}
    className="bg-foreground pointer-events-none absolute top-12 z-20 min-h-11 justify-center self-center rounded-full px-5 opacity-0 focus:pointer-events-auto focus:opacity-100"
  >
    <Text className="text-background text-sm font-semibold">{menusUp ? 'Hide menus' : 'Show menus'}</Text>
  </Pressable>
)
