import type { ReactNode } from 'react'
import { View, type ViewProps } from 'react-native'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

/** The text is part of the picture, so it fits the cover whatever text size the user has set. */
const fitting = { adjustsFontSizeToFit: true, minimumFontScale: 0.6, allowFontScaling: false }

/** The text in the middle of a cover. */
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
  /** Shown above the text. */
  children?: ReactNode
}) => (
  // Text that doesn't fit moves to a hidden second column, so that no line is cut in half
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
