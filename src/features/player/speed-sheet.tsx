import { Pressable, View } from 'react-native'
import {
  formatSpeed,
  MAX_SPEED,
  MIN_SPEED,
  SPEED_STEP,
  stepSpeed,
} from '#app/features/playback/audio-preferences.ts'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { IconButton } from '#app/ui/controls/icon-button.tsx'
import { Slider } from '#app/ui/controls/slider.tsx'
import { Switch } from '#app/ui/controls/switch.tsx'
import { SETTINGS_LABEL_CLASS } from '#app/ui/settings/rows.tsx'
import { Text, type TextProps } from '#app/ui/text/text.tsx'
import { COMPACT_VALUE_SIZE } from '#app/ui/theme/platform-classes.ts'
import { cn } from '#app/ui/theme/variants.ts'

/** All digits have the same width, so that a changing number doesn't jump. */
export const NumericText = ({ className, ...props }: TextProps) => (
  <Text {...props} className={cn('text-sm tabular-nums', className)} />
)

type VoiceBoostProps = { voiceBoost: boolean; onToggleVoiceBoost: (on: boolean) => void }

const VoiceBoostRow = ({ voiceBoost, onToggleVoiceBoost }: VoiceBoostProps) => (
  <View className="min-h-11 w-full flex-row items-center justify-between">
    <Text className={SETTINGS_LABEL_CLASS}>Voice Boost</Text>
    <Switch
      checked={voiceBoost}
      onCheckedChange={onToggleVoiceBoost}
      accessibilityLabel="Voice Boost"
      accessibilityHint="Even out narration loudness"
    />
  </View>
)

export function SpeedSheetContent({
  currentSpeed,
  presetSpeeds,
  onSetSpeed,
  compact = false,
  voiceBoost,
  onToggleVoiceBoost,
}: {
  currentSpeed: number
  presetSpeeds: readonly number[]
  onSetSpeed: (speed: number) => void
  compact?: boolean
} & VoiceBoostProps) {
  const { selectionAsync } = useHapticsSetting()
  function choose(speed: number) {
    void selectionAsync()
    onSetSpeed(speed)
  }
  const stepButton = (direction: -1 | 1) => (
    <IconButton
      icon={direction < 0 ? 'minus' : 'plus'}
      iconSize={20}
      variant="secondary"
      className="rounded-full"
      accessibilityLabel={direction < 0 ? 'Decrease speed' : 'Increase speed'}
      onPress={() => choose(stepSpeed(currentSpeed, direction))}
    />
  )
  return (
    <View className={cn('items-center', compact ? 'gap-3 px-4 py-2' : 'gap-5 px-6 pt-2 pb-8')}>
      {!compact && (
        <Text role="heading" className="text-lg font-semibold">
          Speed
        </Text>
      )}
      <NumericText className={cn('font-bold', compact ? COMPACT_VALUE_SIZE : 'text-4xl')}>
        {formatSpeed(currentSpeed)}
      </NumericText>
      <View className="w-full flex-row items-center gap-5">
        {stepButton(-1)}
        <View className="flex-1">
          <Slider
            start={MIN_SPEED}
            stop={MAX_SPEED}
            step={SPEED_STEP}
            value={currentSpeed}
            onValueChange={onSetSpeed}
            accessibilityLabel="Playback speed"
            accessibilityHint="Adjust playback speed"
            accessibilityValueText={formatSpeed(currentSpeed)}
          />
        </View>
        {stepButton(1)}
      </View>
      <View className={cn('w-full flex-row justify-center gap-2', !compact && 'flex-wrap')}>
        {presetSpeeds.map((preset) => {
          const marked = Math.abs(preset - currentSpeed) < 0.01
          return (
            <Pressable
              key={preset}
              role="button"
              accessibilityLabel={`${preset}x speed`}
              aria-pressed={marked}
              className={cn(
                'h-12 w-12 shrink items-center justify-center rounded-full border active:opacity-60',
                marked ? 'border-primary bg-primary/10' : 'border-border',
              )}
              onPress={() => choose(preset)}
            >
              <NumericText
                maxFontSizeMultiplier={compact ? 1.2 : 1.5}
                className={cn('font-semibold', marked && 'text-primary')}
              >
                {formatSpeed(preset)}
              </NumericText>
            </Pressable>
          )
        })}
      </View>
      <VoiceBoostRow voiceBoost={voiceBoost} onToggleVoiceBoost={onToggleVoiceBoost} />
    </View>
  )
}
