import type { ReactNode } from 'react'
import { View, type ViewProps } from 'react-native'
import { Text } from '#app/ui/text.tsx'
import { cn } from '#app/ui/variants.ts'

/** Part of the picture: they fit it, whatever text size the reader has set. */
const fitting = { adjustsFontSizeToFit: true, minimumFontScale: 0.6, allowFontScaling: false }

/** What is written on a cover, in its middle. */
export const CoverWords = ({
  title,
  author,
  titleLines = 4,
  titleClassName,
  authorClassName,
  className,
  children,
  ...rest
}: ViewProps & {
  title?: string
  author?: string
  titleLines?: number
  titleClassName: string
  authorClassName: string
  /** Stands above the words. */
  children?: ReactNode
}) => (
  // What finds no room wraps into a second column, out of sight: nothing is cut through
  <View
    aria-hidden
    {...rest}
    className={cn('flex-col flex-wrap content-start justify-center gap-2 overflow-hidden', className)}
  >
    {children && <View className="w-full items-center">{children}</View>}
    {!!title && (
      <Text
        {...fitting}
        numberOfLines={titleLines}
        className={cn('w-full text-center text-xs leading-tight font-semibold', titleClassName)}
      >
        {title}
      </Text>
    )}
    {!!title && !!author && (
      <Text
        {...fitting}
        numberOfLines={2}
        className={cn('-mt-1.5 w-full text-center text-2xs', authorClassName)}
      >
        {author}
      </Text>
    )}
  </View>
)
