import { useEffect } from 'react'
import { BackHandler, Pressable } from 'react-native'
import { IN_BROWSER, IS_ANDROID } from '#app/platform/system.ts'
import { Icon } from '#app/ui/icons/icon.tsx'

/** The back button of a screen that has several views of its own. */
export const InScreenBackButton = ({ onPress }: { onPress: () => void }) => (
  <Pressable
    role="button"
    accessibilityLabel="Go back"
    onPress={onPress}
    className="size-11 items-center justify-center active:opacity-60"
  >
    {IS_ANDROID ? (
      <Icon name="arrow.left" size={24} />
    ) : (
      // Like that of the header around it
      <Icon name="chevron.left" size={22} color={IN_BROWSER ? undefined : '#007AFF'} />
    )}
  </Pressable>
)

/** While active, Android's back button returns to the previous view and doesn't leave the screen. */
export function useInScreenSystemBack(active: boolean, onBack: () => void) {
  useEffect(() => {
    if (!IS_ANDROID || !active) return
    const handler = BackHandler.addEventListener('hardwareBackPress', () => {
      onBack()
      return true
    })
    return () => handler.remove()
  }, [active, onBack])
}
