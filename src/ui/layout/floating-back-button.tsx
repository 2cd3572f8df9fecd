import { Pressable } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { BACK_ICON } from '#app/ui/icons/platform-icons.tsx'
import { GlassCardBar, glassPress } from '#app/ui/theme/glass.tsx'
import { cn } from '#app/ui/theme/variants.ts'

const icon = <Icon name={BACK_ICON} size={24} />

/** The back button of a screen without a header. */
export const FloatingBackButton = ({ onPress }: { onPress: () => void }) => (
  <Pressable
    role="button"
    accessibilityLabel="Back"
    android_ripple={{ borderless: true, radius: 24 }}
    className={cn('size-12 items-center justify-center rounded-full', !IS_ANDROID && glassPress)}
    onPress={onPress}
  >
    {IS_ANDROID ? icon : <GlassCardBar className="size-11 items-center justify-center">{icon}</GlassCardBar>}
  </Pressable>
)
