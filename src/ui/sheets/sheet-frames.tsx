import type { ReactNode, Ref } from 'react'
import { View, type LayoutChangeEvent, type ScrollViewInstance, type ViewProps } from 'react-native'
import { ScrollView } from 'react-native-gesture-handler'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { cn } from '#app/ui/theme/variants.ts'

/** The outer container of a sheet's content. */
export const SheetFrame = ({ children, className }: { children?: ReactNode; className?: string }) => (
  <View className={cn('px-4 pt-4 pb-8', className)}>{children}</View>
)

/** The block under a sheet's heading. */
export const SheetBody = ({ className, ...props }: ViewProps) => (
  <View {...props} className={cn('mt-4', className)} />
)

export function SheetScrollView({
  ref,
  children,
  bottomInset = 0,
  contentHorizontalPadding = 24,
  contentBottomPadding = 80,
  onLayout,
}: {
  ref?: Ref<ScrollViewInstance>
  children?: ReactNode
  onLayout?: (event: LayoutChangeEvent) => void
  bottomInset?: number
  contentHorizontalPadding?: number
  contentBottomPadding?: number
}) {
  const { left, right } = useSafeAreaInsets()
  return (
    <ScrollView
      ref={ref}
      style={{ paddingBottom: bottomInset }}
      contentContainerStyle={{
        paddingLeft: left + contentHorizontalPadding,
        paddingRight: right + contentHorizontalPadding,
        paddingBottom: contentBottomPadding,
      }}
      {...(onLayout && { onLayout })}
    >
      {children}
    </ScrollView>
  )
}
