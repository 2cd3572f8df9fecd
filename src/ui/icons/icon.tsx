import { Text, type ColorValue } from 'react-native'
import { cn } from '#app/ui/theme/variants.ts'
import { androidSymbolFont, androidSymbolGlyph } from './symbols.ts'

type IconProps = {
  name: string
  size?: number
  color?: ColorValue
  className?: string
  /** Uses the filled or the outlined symbol, whatever the name says. */
  filled?: boolean
  /** For a symbol with a meaning of its own, such as that a book is finished. */
  accessibilityLabel?: string
}

/** They point back or onward, which is the other way in right-to-left writing. */
const pointsAlongText = /^(chevron|arrow)\.(left|right)$/

const unread = {
  'aria-hidden': true,
  accessible: false,
  importantForAccessibility: 'no-hide-descendants',
} as const

/** A symbol in a square that doesn't grow with the text size. The control around it has the label. */
export function Icon({ name, size = 16, color, className, filled, accessibilityLabel }: IconProps) {
  return (
    <Text
      {...(accessibilityLabel ? { role: 'img', accessible: true, accessibilityLabel } : unread)}
      allowFontScaling={false}
      selectable={false}
      className={cn('text-foreground shrink-0', pointsAlongText.test(name) && 'rtl:-scale-x-100', className)}
      style={[
        {
          width: size,
          height: size,
          fontFamily: androidSymbolFont(name, filled),
          fontSize: size,
          lineHeight: size,
          textAlign: 'center',
          includeFontPadding: false,
        },
        color !== undefined && { color },
      ]}
    >
      {androidSymbolGlyph(name)}
    </Text>
  )
}
