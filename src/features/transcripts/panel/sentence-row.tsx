import { memo, useEffect } from 'react'
import { Pressable, View } from 'react-native'
import Animated, {
  interpolate,
  type SharedValue,
  useAnimatedStyle,
  useFrameCallback,
  useReducedMotion,
  useSharedValue,
  withTiming,
} from 'react-native-reanimated'
import { getIsPlaying, getPlaybackRate } from '#app/features/playback/selectors.ts'
import { usePlaybackPosition } from '#app/features/playback/use-clock.ts'
import type { DisplayWord, TranscriptSentence } from '#app/features/transcripts/sentences.ts'
import { useAppSelector } from '#app/store/hooks.ts'
import { Text } from '#app/ui/text/text.tsx'
import { useReduceTransparencyEnabled } from '#app/ui/theme/glass.tsx'
import { lyricLineLook, useTranscriptPalette } from './look.ts'

const LYRIC_FILL_LEAD = 0.05
const LYRIC_FILL_SPAN = 0.15
const UNSPOKEN_OPACITY = 0.42
const LOOK_CHANGE_MS = 260
const LINE = { fontSize: 27, lineHeight: 33, fontWeight: '700', letterSpacing: -0.3 } as const

/** Returns the seconds within the track for every frame, extrapolated between the player's less frequent reports. */
function useSmoothClock(): SharedValue<number> {
  const position = usePlaybackPosition()
  const playing = useAppSelector(getIsPlaying)
  const rate = useAppSelector(getPlaybackRate)
  const clock = useSharedValue(position)
  const anchor = useSharedValue({ position, at: 0, speed: 0 })
  useEffect(() => {
    const speed = rate > 0 ? rate : 1
    anchor.set({ position, at: Date.now(), speed: playing ? speed : 0 })
  }, [anchor, position, playing, rate])
  useFrameCallback(() => {
    const from = anchor.get()
    clock.set(from.position + ((Date.now() - from.at) / 1000) * from.speed)
  })
  return clock
}

const Word = memo(function Word({
  word: { text, start },
  clock,
  color,
}: {
  word: DisplayWord
  clock: SharedValue<number>
  color: string
}) {
  const fill = useAnimatedStyle(() => ({
    opacity: interpolate(
      clock.get(),
      [start - LYRIC_FILL_LEAD, start + LYRIC_FILL_SPAN],
      [UNSPOKEN_OPACITY, 1],
      'clamp',
    ),
  }))
  return (
    <Animated.View style={[{ marginEnd: 7 }, fill]}>
      <Text style={[LINE, { color }]}>{text}</Text>
    </Animated.View>
  )
})

function HeardWords({ words, color }: { words: DisplayWord[]; color: string }) {
  const clock = useSmoothClock()
  return (
    <View className="flex-row flex-wrap">
      {words.map((word) => (
        <Word key={word.start} word={word} clock={clock} color={color} />
      ))}
    </View>
  )
}

export const SentenceRow = memo(function SentenceRow({
  sentence,
  distance,
  onPress,
}: {
  sentence: TranscriptSentence
  distance: number | null
  onPress: (sentence: TranscriptSentence) => void
}) {
  const { text: color, glow } = useTranscriptPalette()
  const { opacity, scale, soften } = lyricLineLook(distance, useReduceTransparencyEnabled())
  const duration = useReducedMotion() ? 0 : LOOK_CHANGE_MS
  const look = useAnimatedStyle(() => ({
    opacity: withTiming(opacity, { duration }),
    transform: [{ scale: withTiming(scale, { duration }) }],
  }))
  const heard = distance === 0
  return (
    <Pressable
      role="button"
      accessibilityLabel={sentence.text}
      accessibilityHint="Play from this sentence"
      aria-current={heard}
      className="mx-auto w-full max-w-3xl px-6 py-[9px]"
      onPress={() => onPress(sentence)}
    >
      <Animated.View style={[{ transformOrigin: 'left center' }, look]}>
        {heard && sentence.words.length ? (
          <HeardWords words={sentence.words} color={color} />
        ) : (
          <Text style={[LINE, { color }, soften > 0 && { textShadowColor: glow, textShadowRadius: soften }]}>
            {sentence.text}
          </Text>
        )}
      </Animated.View>
    </Pressable>
  )
})
