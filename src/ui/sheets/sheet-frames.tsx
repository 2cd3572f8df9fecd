import type { ReactNode, Ref } from 'react'
import { View, type LayoutChangeEvent, type ScrollViewInstance, type ViewProps } from 'react-native'
import { ScrollView } from 'react-native-gesture-handler'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { cn } from '#app/ui/variants.ts'

/** The outer container of a sheet's content. */
export const SheetFrame = ({
  children,
  maxHeight,
  edgeInset = 'default',
  className,
}: {
  children?: ReactNode
  maxHeight?: number
  /** "none" for content that extends to the sheet's edges. */
  edgeInset?: 'default' | 'none'
  className?: string
}) => (
  <View
    className={cn(edgeInset === 'default' && 'px-4 pt-4 pb-8', className)}
    style={maxHeight ? { maxHeight } : undefined}
  >
    {children}
  </View>
)

/** The block under a sheet's heading. */
export const SheetBody = ({ className, ...props }: ViewProps) => (
  <View {...props} className={cn('mt-4', className)} />
)

type ScrollProps = {
  children?: ReactNode
  onLayout?: (event: LayoutChangeEvent) => void
  stickyHeaderIndices?: number[]
}

export function SheetScrollView({
  ref,
  children,
  bottomInset = 0,
  maxHeight,
  contentHorizontalPadding = 24,
  contentBottomPadding = 80,
  onLayout,
  stickyHeaderIndices,
}: ScrollProps & {
  ref?: Ref<ScrollViewInstance>
  bottomInset?: number
  maxHeight?: number
  contentHorizontalPadding?: number
  contentBottomPadding?: number
}) {
  const { left, right } = useSafeAreaInsets()
  return (
    <ScrollView
      ref={ref}
      style={[{ paddingBottom: bottomInset }, maxHeight !== undefined && { maxHeight }]}
      contentContainerStyle={{
        paddingLeft: left + contentHorizontalPadding,
        paddingRight: right + contentHorizontalPadding,
        paddingBottom: contentBottomPadding,
      }}
      {...(onLayout && { onLayout })}
      {...(stickyHeaderIndices && { stickyHeaderIndices })}
    >
      {children}
    </ScrollView>
  )
}

/** A scroll view without padding under a height limit. */
export const SheetBoundedScrollView = ({
  scrollRef,
  ...props
}: ScrollProps & { maxHeight: number; scrollRef?: Ref<ScrollViewInstance> }) => (
  <SheetScrollView ref={scrollRef} {...props} contentHorizontalPadding={0} contentBottomPadding={0} />
)
