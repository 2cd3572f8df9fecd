/*
 * Shows where `progress` lies between `start` and `stop`, as a `Slider` when `onProgressChange` is
 * given and otherwise as a plain strip with a filled part.
 */
import { View } from 'react-native'
import { Slider, type SliderProps } from '#app/ui/controls/slider.tsx'
import { noFocusByMouse } from '#app/ui/layout/screen-keys.ts'
import { cn } from '#app/ui/theme/variants.ts'

type Props = {
  progress: number
  start?: number
  stop?: number
  className?: string
} & Partial<
  Pick<
    SliderProps,
    | 'step'
    | 'buffered'
    | 'onPanStart'
    | 'onPanStop'
    | 'variant'
    | 'accessibilityLabel'
    | 'accessibilityHint'
    | 'accessibilityValueText'
  >
> & {
    /** When set, the bar can be dragged. */
    onProgressChange?: (progress: number) => void
    /**
     * Has no effect without `onProgressChange`, because only the slider calls it.
     */
    onProgressCommit?: (progress: number) => void
  }

export function ProgressBar({
  progress,
  start = 0,
  stop = 100,
  step = 1,
  className,
  onProgressChange,
  onProgressCommit,
  ...slider
}: Props) {
  if (onProgressChange)
    return (
      <View className={className} {...noFocusByMouse}>
        <Slider
          {...slider}
          androidCompact
          start={start}
          stop={stop}
          step={step}
          value={progress}
          onValueChange={onProgressChange}
          onValueCommit={onProgressCommit}
        />
      </View>
    )
  // The filled part as a percentage: 30 between 20 and 40 gives (10 / 20) * 100 = 50. An empty
  // range counts as 0, which avoids a division by zero.
  const share = stop === start ? 0 : ((progress - start) / (stop - start)) * 100
  return (
    <View className={cn('bg-secondary', className)}>
      <View className="bg-primary absolute top-0 left-0 h-[3px]" style={{ width: `${share}%` }} />
    </View>
  )
}
