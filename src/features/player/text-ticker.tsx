import { type ReactNode, useMemo, useState } from 'react'
import { View } from 'react-native'
import Animated, { useReducedMotion } from 'react-native-reanimated'
import { Text, type TextProps } from '#app/ui/text.tsx'
import { cn } from '#app/ui/variants.ts'

const gap = 48
const pointsPerSecond = 30

const fadesOut: object = { maskImage: 'linear-gradient(to right, black 90%, transparent)' }

/** Masks its children so that they fade out at the right. */
export const HorizontalFadeView = ({ children }: { children: ReactNode }) => (
  <View style={fadesOut}>{children}</View>
)

/** One line of text. When it doesn't fit, it rests for `restMs` and then scrolls, over and over. */
export function LoopingTextTicker({
  text,
  restMs,
  ...look
}: { text: string; restMs: number } & Pick<TextProps, 'className' | 'maxFontSizeMultiplier'>) {
  const [room, setRoom] = useState(0)
  const [width, setWidth] = useState(0)
  const reducedMotion = useReducedMotion()
  const scrolls = room > 0 && width > room + 1
  // A keyframe animation, which costs the script thread nothing
  const loop = useMemo(() => {
    const distance = width + gap
    const duration = restMs + (distance / pointsPerSecond) * 1000
    const atRest = { transform: [{ translateX: 0 }] }
    return {
      animationName: {
        from: atRest,
        [`${Math.round((restMs / duration) * 100)}%`]: atRest,
        to: { transform: [{ translateX: -distance }] },
      },
      animationDuration: duration,
      animationIterationCount: 'infinite',
      animationTimingFunction: 'linear',
    } as const
  }, [width, restMs])

  if (reducedMotion)
    return (
      <Text numberOfLines={1} {...look}>
        {text}
      </Text>
    )
  const className = cn('shrink-0 whitespace-nowrap', look.className)
  return (
    <View
      className="flex-row overflow-hidden"
      onLayout={({ nativeEvent }) => setRoom(nativeEvent.layout.width)}
    >
      <Animated.View key={text} style={[{ flexDirection: 'row', gap }, scrolls && loop]}>
        <Text
          {...look}
          className={className}
          onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
        >
          {text}
        </Text>
        {scrolls && (
          <Text {...look} aria-hidden className={className}>
            {text}
          </Text>
        )}
      </Animated.View>
    </View>
  )
}
