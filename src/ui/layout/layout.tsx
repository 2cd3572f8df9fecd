import { View, useWindowDimensions, type ViewProps } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { IS_ANDROID } from '#app/platform/system.ts'
import { cn } from '#app/ui/theme/variants.ts'

/** Centres content on wide screens, with at most CONTENT_COLUMN_MAX_WIDTH. */
export const ContentColumn = ({ className, ...props }: ViewProps) => (
  <View {...props} className={cn('mx-auto w-full max-w-[700px] self-center', className)} />
)

/** Returns the window's width without notches and system bars at its sides. */
export function useContentAreaWidth() {
  const { width } = useWindowDimensions()
  const { left, right } = useSafeAreaInsets()
  return Math.max(0, width - left - right)
}
export function useSideInsetPadding() {
  const { left, right } = useSafeAreaInsets()
  return { paddingLeft: left, paddingRight: right }
}
/** The same for a sheet as tall as the screen. On Android it reaches below the status bar. */
export function useSheetInsetPadding() {
  const { top } = useSafeAreaInsets()
  return { ...useSideInsetPadding(), paddingTop: IS_ANDROID ? top : 0 }
}
/** Returns the room above and below a book's page on Android, where the page reaches behind the system's bars. */
export function useBookPageInsets() {
  const { top, bottom } = useSafeAreaInsets()
  return IS_ANDROID ? { top: top + 12, bottom: bottom + 28 } : { top: 0, bottom: 0 }
}
