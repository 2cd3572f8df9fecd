import type { ComponentProps, ReactNode, Ref } from 'react'
import { type ScrollViewInstance, View } from 'react-native'
import { Button } from '#app/ui/controls/button.tsx'
import { SheetScrollView } from '#app/ui/sheets/sheet-frames.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

export const ToolbarScrollView = ({
  children,
  ref,
  onLayout,
}: {
  children: ReactNode
  ref?: Ref<ScrollViewInstance>
  onLayout?: () => void
}) => (
  <SheetScrollView ref={ref} onLayout={onLayout} contentHorizontalPadding={16} contentBottomPadding={32}>
    {children}
  </SheetScrollView>
)

/** "surface" is opaque, for a row that slides over its actions; "nested" indents by one step. */
const INSETS = { default: 'px-2', surface: 'bg-card px-2', nested: 'ps-4 pe-2' }
export const ToolbarListInset = ({
  variant = 'default',
  className,
  ...rest
}: ComponentProps<typeof View> & { variant?: keyof typeof INSETS }) => (
  <View {...rest} className={cn(INSETS[variant], className)} />
)

export const ToolbarEmptyState = ({ message }: { message: string }) => (
  <View className="p-8">
    <Text variant="muted" className="text-center">
      {message}
    </Text>
  </View>
)

/** A row of the navigation sheet's lists: a title, and what else it says below that. */
export const ToolbarListRow = ({
  title,
  isCurrent = false,
  children,
  ...button
}: Omit<ComponentProps<typeof Button>, 'children'> & {
  title: string
  isCurrent?: boolean
  children?: ReactNode
}) => (
  <View className="border-border/60 border-b py-0.5">
    <Button
      variant={isCurrent ? 'secondary' : 'ghost'}
      size="flex"
      aria-current={isCurrent}
      className="hover:bg-secondary/60 w-full flex-col items-start gap-0.5 px-3"
      {...button}
    >
      <Text className="text-sm font-bold">{title}</Text>
      {children}
    </Button>
  </View>
)
