import { createContext, use } from 'react'
import { Text as PlatformText, type TextProps as PlatformTextProps } from 'react-native'
import { cn } from './variants.ts'

const variants = {
  muted: 'text-muted-foreground',
  small: 'text-sm',
  large: 'text-lg font-semibold',
  h2: 'font-display text-3xl',
  h3: 'font-display text-2xl',
  h4: 'font-display text-xl',
}

export type TextProps = PlatformTextProps & { variant?: keyof typeof variants }

/** Classes for every text below; a text's own classes win over them. */
export const TextClassContext = createContext('')

export function Text({ variant, className, ...rest }: TextProps) {
  const inherited = use(TextClassContext)
  return (
    <PlatformText
      {...rest}
      className={cn(
        'text-foreground font-sans text-base',
        variant && variants[variant],
        inherited,
        className,
      )}
    />
  )
}
