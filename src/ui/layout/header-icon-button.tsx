import { Pressable } from 'react-native'
import { Icon } from '#app/ui/icons/icon.tsx'

/** A round button of an Android header or search bar. */
export const AndroidHeaderIconButton = ({
  icon,
  accessibilityLabel,
  accessibilityHint,
  onPress,
}: {
  icon: string
  accessibilityLabel: string
  accessibilityHint?: string
  onPress: () => void
}) => (
  <Pressable
    role="button"
    accessibilityLabel={accessibilityLabel}
    accessibilityHint={accessibilityHint}
    onPress={onPress}
    android_ripple={{ color: 'rgba(128, 128, 128, 0.2)', borderless: true }}
    className="size-12 items-center justify-center rounded-full active:opacity-70"
  >
    <Icon name={icon} size={24} className="text-m3-on-surface-variant" />
  </Pressable>
)
