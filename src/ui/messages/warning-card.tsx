/*
 * Shows a short warning in a coloured strip, which is a button when `onPress` is given and an
 * alert otherwise.
 */
import type { ReactNode } from 'react'
import { Pressable, View, type PressableProps } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

const yellow = { card: 'bg-yellow-500/20 active:opacity-70', text: 'text-yellow-800 dark:text-yellow-300' }
/**
 * Chosen once, when the module loads. Only Android tells the two kinds apart; elsewhere both are
 * yellow.
 */
const looks = IS_ANDROID
  ? {
      notice: { card: 'bg-secondary', text: 'text-secondary-foreground' },
      problem: { card: 'bg-destructive/15', text: undefined },
    }
  : { notice: yellow, problem: yellow }

/**
 * Without an `onPress`, the other pressable properties have no effect, since the plain view gets
 * only the class.
 */
type WarningProps = Omit<PressableProps, 'children'> & {
  message: string
  kind?: keyof typeof looks
  numberOfLines?: number
  /** Shown before the message. */
  children?: ReactNode
}

/** A strip with a short warning. It is a button if it has an `onPress`. */
export function WarningCard({
  message,
  kind = 'notice',
  numberOfLines,
  children,
  className,
  ...press
}: WarningProps) {
  const look = looks[kind]
  const card = cn('flex-row items-center justify-center gap-2 rounded-xl px-4 py-2.5', look.card, className)
  const content = (
    <>
      {children}
      <Text numberOfLines={numberOfLines} className={cn('shrink text-center text-sm font-medium', look.text)}>
        {message}
      </Text>
    </>
  )
  // The spread comes after the role and the ripple, so a caller can replace those. `className` was
  // taken out before and is already merged into `card`.
  return press.onPress ? (
    <Pressable
      role="button"
      android_ripple={{ color: 'rgba(128, 128, 128, 0.2)' }}
      {...press}
      className={card}
    >
      {content}
    </Pressable>
  ) : (
    <View role="alert" className={card}>
      {content}
    </View>
  )
}
