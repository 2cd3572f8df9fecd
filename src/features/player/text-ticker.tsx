import { type ReactNode, useMemo, useState } from 'react'
import { View } from 'react-native'
import Animated, { useReducedMotion } from 'react-native-reanimated'
import { Text, type TextProps } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

const gap = 48
const pointsPerSecond = 30

type FadeProps = {
  fadeLeft?: boolean
  fadeRight?: boolean
  /** As a share of the width. */
  fadeWidth?: number
  className?: string
  children: ReactNode
}
/** Masks its children so that they fade out at its ends. */
function HorizontalFadeView({
  fadeLeft = true,
  fadeRight = true,
  fadeWidth = 0.15,
  className,
  children,
}: FadeProps) {
  const [left, right] = [fadeLeft, fadeRight].map((fades) => `${fades ? fadeWidth * 100 : 0}%`)
  const maskImage = `linear-gradient(to right, transparent, black ${left}, black calc(100% - ${right}), transparent)`
  return (
    <View className={className} style={{ maskImage } as object}>
      {children}
    </View>
  )
}

/**
 * One line of text. When it doesn't fit, it rests at its beginning for `restMs` and then scrolls, over and over. `fades`:
 * whether it fades out where it goes on.
 */
export function LoopingTextTicker({
  text,
  restMs,
  fades = false,
  ...look
}: { text: string; restMs: number; fades?: boolean } & Pick<
  TextProps,
  'className' | 'maxFontSizeMultiplier'
>) {
  const [room, setRoom] = useState(0)
  const [width, setWidth] = useState(0)
  const reducedMotion = useReducedMotion()
  const scrolls = room > 0 && width > room + 1
  const isRightToLeft = /^\P{L}*[\u0590-\u08ff]/u.test(text)
  // A keyframe animation, which costs the script thread nothing
  const loop = useMemo(() => {
    const distance = width + gap
    const duration = restMs + (distance / pointsPerSecond) * 1000
    const atRest = { transform: [{ translateX: 0 }] }
    return {
      animationName: {
        from: atRest,
        [`${Math.round((restMs / duration) * 100)}%`]: atRest,
        to: { transform: [{ translateX: isRightToLeft ? distance : -distance }] },
      },
      animationDuration: duration,
      animationIterationCount: 'infinite',
      animationTimingFunction: 'linear',
    } as const
  }, [width, restMs, isRightToLeft])

  if (reducedMotion)
    return (
      <Text numberOfLines={1} {...look}>
        {text}
      </Text>
    )
  const className = cn('shrink-0 whitespace-nowrap', look.className)
  const line = (
    <View
      className="flex-row overflow-hidden"
      style={scrolls && { direction: isRightToLeft ? 'rtl' : 'ltr' }}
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
  return fades ? (
    <HorizontalFadeView
      fadeLeft={scrolls && isRightToLeft}
      fadeRight={!(scrolls && isRightToLeft)}
      fadeWidth={0.1}
      // On a right-to-left page, a text that fits stands at the right, where it would fade
      className={scrolls ? undefined : 'rtl:mask-none!'}
    >
      {line}
    </HorizontalFadeView>
  ) : (
    line
  )
}
