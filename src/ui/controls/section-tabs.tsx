import type { ReactNode } from 'react'
import { Pressable, View } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { IS_IPHONE_DUO } from '#app/ui/layout/display-features.ts'
import { Text } from '#app/ui/text/text.tsx'
import { GlassCardBar, glassPress } from '#app/ui/theme/glass.tsx'
import { cn } from '#app/ui/theme/variants.ts'

type SectionTabProps = {
  label: string
  icon: string
  /** Shows only the icon, on systems whose tabs have icons. */
  short?: boolean
  /** Where the user is in the section. */
  position?: { at: number; of: number }
  selected: boolean
  accessibilityHint?: string
  onPress?: () => void
}

function MaterialTab({ label, position, selected, onPress }: SectionTabProps) {
  const color = selected ? 'text-primary' : 'text-muted-foreground'
  return (
    <Pressable
      role="tab"
      aria-selected={selected}
      accessibilityLabel={position ? `${label}, ${position.at} of ${position.of}` : label}
      android_ripple={{ color: 'rgba(128, 128, 128, 0.2)' }}
      className="h-12 flex-1 items-center justify-end"
      onPress={onPress}
    >
      <View className="flex-1 flex-row items-center gap-1">
        <Text className={cn('text-sm font-medium', color)}>{label}</Text>
        {position && <Text className={cn('text-xs', color)}>{`${position.at}/${position.of}`}</Text>}
      </View>
      <View className={cn('h-[3px] min-w-6 rounded-t-full', selected && 'bg-primary')} />
    </Pressable>
  )
}

function PillTab({ label, icon, short, position, selected, accessibilityHint, onPress }: SectionTabProps) {
  const color = selected && 'text-primary-foreground'
  const Pill = selected ? View : GlassCardBar
  return (
    <Pressable
      role="tab"
      aria-selected={selected}
      accessibilityLabel={label}
      accessibilityHint={accessibilityHint}
      className={cn('rounded-full', glassPress)}
      onPress={onPress}
    >
      <Pill
        className={cn(
          'h-11 flex-row items-center gap-1.5 rounded-full px-3 sm:px-4',
          selected && 'bg-primary border border-transparent',
        )}
      >
        {!(IS_IPHONE_DUO && position) && <Icon name={icon} size={18} className={cn(color)} />}
        {!short && !IS_IPHONE_DUO && (
          <Text
            className={cn(
              'text-[13px] font-semibold',
              // Narrow phones and enlarged pages have no room for all the labels
              selected ? 'max-[21rem]:hidden' : 'max-[24rem]:hidden',
              color,
            )}
          >
            {label}
          </Text>
        )}
        {position && (
          <Text
            className={cn('text-xs font-semibold tabular-nums', color)}
          >{`${position.at}/${position.of}`}</Text>
        )}
      </Pill>
    </Pressable>
  )
}

export const SectionTab = IS_ANDROID ? MaterialTab : PillTab

const rowLook = IS_ANDROID
  ? { start: 'flex-row', tabs: 'border-border flex-1 flex-row border-b', end: 'flex-row justify-end' }
  : {
      start: 'min-w-12 flex-1 flex-row',
      tabs: 'flex-row gap-1.5 sm:gap-2',
      end: 'min-w-fit flex-1 flex-row justify-end',
    }

/** The arrow keys choose the next tab, as in all lists of tabs. */
const arrowKeysOfTabs: object = {
  onKeyDown: (event: KeyboardEvent & { currentTarget: HTMLElement }) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role=tab]')]
    const at = tabs.indexOf(document.activeElement as HTMLElement)
    if (!step || at < 0) return
    event.preventDefault()
    const next = tabs.at((at + step) % tabs.length)!
    next.focus()
    next.click()
  },
}

/** Tabs between two places for other controls. */
export const SectionTabRow = ({
  start,
  children,
  end,
  endIsTab,
}: {
  start?: ReactNode
  children: ReactNode
  end?: ReactNode
  endIsTab: boolean
}) => (
  <View className="h-12 flex-row items-center gap-1.5 sm:gap-2">
    <View className={rowLook.start}>{start}</View>
    <View role="tablist" className={rowLook.tabs} {...arrowKeysOfTabs}>
      {children}
    </View>
    {/* A tab must be in a list, even a single one */}
    <View role={endIsTab ? 'tablist' : undefined} className={rowLook.end}>
      {end}
    </View>
  </View>
)
