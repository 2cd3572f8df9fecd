import { Pressable, View } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { arrowKeys } from './arrow-keys.ts'

type Props<Value> = {
  value: Value
  options: readonly { value: Value; label: string }[]
  onChange: (value: Value) => void
  accessibilityLabel?: string
  accessibilityHint?: string
  /** Uses the available width (not in the Material look). */
  fill?: boolean
}

/** Lets the user choose one value from a short list. */
export function NativeSegmentedControl<Value extends string | number | boolean | null>({
  value,
  options,
  onChange,
  accessibilityLabel,
  accessibilityHint,
  fill = false,
}: Props<Value>) {
  const found = options.findIndex((option) => option.value === value)
  const chosen = Math.max(found, 0)
  const meanLength = options.reduce((sum, { label }) => sum + label.length, 0) / options.length
  const choose = (index: number) => {
    const option = options[index]
    if (option && option.value !== value) onChange(option.value)
  }
  const group = (
    <View
      role="radiogroup"
      accessibilityLabel={accessibilityLabel}
      accessibilityHint={accessibilityHint}
      className={
        IS_ANDROID
          ? 'min-h-11 flex-row items-center gap-0.5'
          : cn(
              'bg-secondary min-h-11 flex-row rounded-xl p-1',
              // Relative to the browser's text size: large text needs a second row on a phone
              fill ? 'max-[21rem]:flex-wrap' : 'self-start',
            )
      }
      {...arrowKeys(chosen, options.length, choose)}
    >
      {options.map((option, index) => {
        const selected = index === chosen
        const shape = {
          selected,
          first: index === 0,
          last: index === options.length - 1,
        }
        return (
          <Pressable
            key={String(option.value)}
            role="radio"
            aria-checked={selected}
            accessibilityLabel={option.label}
            tabIndex={selected ? 0 : -1}
            // For an unknown value, the first option looks chosen, and only the standard look can then choose it
            onPress={() => !(IS_ANDROID && selected) && choose(index)}
            // If there isn't enough room, long labels shrink
            style={{ flexShrink: option.label.length < meanLength ? 0 : 1 }}
            className={IS_ANDROID ? materialOption(shape) : standardOption(selected, fill)}
          >
            <Text
              numberOfLines={1}
              adjustsFontSizeToFit
              minimumFontScale={0.8}
              maxFontSizeMultiplier={1.3}
              className={cn(
                'text-center text-sm font-medium',
                IS_ANDROID && selected && 'text-primary-foreground font-semibold',
              )}
            >
              {option.label}
            </Text>
          </Pressable>
        )
      })}
    </View>
  )
  if (IS_ANDROID) return group
  return <View className={cn('min-h-11 min-w-[180px] justify-center', fill && 'self-stretch')}>{group}</View>
}

const standardOption = (selected: boolean, fill: boolean) =>
  cn(
    'min-h-9 items-center justify-center rounded-lg px-3.5 active:opacity-70',
    // Makes the frame pressable as well
    'after:absolute after:inset-x-0 after:-inset-y-1',
    fill && 'grow px-1',
    selected && 'bg-background dark:bg-ring/40 shadow-sm',
  )
const materialOption = ({ selected, first, last }: { selected: boolean; first: boolean; last: boolean }) =>
  cn(
    'bg-m3-surface-container-highest h-11 min-w-13 items-center justify-center rounded-md px-3.5',
    first && 'rounded-s-[22px]',
    last && 'rounded-e-[22px]',
    selected && 'bg-primary rounded-full',
  )
