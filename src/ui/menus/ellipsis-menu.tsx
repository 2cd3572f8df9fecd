/*
 * Draws a round ellipsis button and wraps it in `AndroidMenuButton`, which takes over its press,
 * opens the configured menu and passes the chosen `actionKey` to `onPress`.
 */
import { Pressable, View } from 'react-native'
import { Icon } from '#app/ui/icons/icon.tsx'
import { AndroidMenuButton } from './menu-button.tsx'
import type { MenuConfig } from './menu-config.ts'

/** The round "more" button at the end of a row or header. */
export const EllipsisMenu = ({
  menuConfig,
  onPress,
  accessibilityLabel,
}: {
  menuConfig: MenuConfig
  /**
   * Called for a chosen item, not when the button itself is pressed.
   */
  onPress: (actionKey: string) => void
  accessibilityLabel: string
}) => (
  <AndroidMenuButton menuConfig={menuConfig} onPressMenuItem={onPress}>
    <Pressable
      role="button"
      accessibilityLabel={accessibilityLabel}
      className="size-11 items-center justify-center rounded-full active:opacity-60"
    >
      <View className="bg-secondary size-8 items-center justify-center rounded-full">
        <Icon name="ellipsis" size={16} className="text-muted-foreground" />
      </View>
    </Pressable>
  </AndroidMenuButton>
)
