import { clamp } from 'es-toolkit/math'
import type { ReactNode } from 'react'
import { Pressable, View } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { GlassCardBar } from '#app/ui/glass.tsx'
import { Icon } from '#app/ui/icon.tsx'
import { IS_IPHONE_DUO } from '#app/ui/layout/display-features.ts'
import { Text } from '#app/ui/text.tsx'
import { cn } from '#app/ui/variants.ts'

export type ListenTabKey = 'nowPlaying' | 'chapters' | 'transcription'

const tabs = {
  nowPlaying: { label: 'Playing', icon: 'play.fill' },
  chapters: { label: 'Chapters', icon: 'list.bullet' },
  transcription: { label: 'Transcribe', icon: 'quote.bubble' },
}

type TabProps = {
  tab: ListenTabKey
  selected: boolean
  position?: { at: number; of: number }
  onPress?: () => void
}

function MaterialTab({ tab, selected, position, onPress }: TabProps) {
  const color = selected ? 'text-primary' : 'text-muted-foreground'
  return (
    <Pressable
      role="tab"
      aria-selected={selected}
      accessibilityLabel={position ? `Chapters, ${position.at} of ${position.of}` : tabs[tab].label}
      android_ripple={{ color: 'rgba(128, 128, 128, 0.2)' }}
      className="h-12 flex-1 items-center justify-end"
      onPress={onPress}
    >
      <View className="flex-1 flex-row items-center gap-1">
        <Text className={cn('text-sm font-medium', color)}>{tabs[tab].label}</Text>
        {position && <Text className={cn('text-xs', color)}>{`${position.at}/${position.of}`}</Text>}
      </View>
      <View className={cn('h-[3px] min-w-6 rounded-t-full', selected && 'bg-primary')} />
    </Pressable>
  )
}

export const glassPress = 'active:scale-95 active:opacity-90'

function PillTab({ tab, selected, position, onPress }: TabProps) {
  const { label, icon } = tabs[tab]
  const color = selected && 'text-primary-foreground'
  const Pill = selected ? View : GlassCardBar
  return (
    <Pressable
      role="tab"
      aria-selected={selected}
      accessibilityLabel={label}
      accessibilityHint="Switch listen section"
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
        {tab !== 'chapters' && !IS_IPHONE_DUO && (
          <Text className={cn('text-[13px] font-semibold', color)}>{label}</Text>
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

export function ListenTabs({
  chapterCount,
  currentTab,
  currentChapterIndex,
  onChangeTab,
  showChapterTab = true,
  showTranscriptionTab = false,
  wrapTranscriptionTab,
  leftAccessory,
  rightAccessory,
}: {
  chapterCount: number
  currentTab: ListenTabKey
  currentChapterIndex: number
  onChangeTab: (tab: ListenTabKey) => void
  showChapterTab?: boolean
  showTranscriptionTab?: boolean
  /** The wrapper then takes the tab's presses. */
  wrapTranscriptionTab?: (tab: ReactNode) => ReactNode
  leftAccessory?: ReactNode
  rightAccessory?: ReactNode
}) {
  const Tab = IS_ANDROID ? MaterialTab : PillTab
  const propsOf = (tab: ListenTabKey) => ({
    tab,
    selected: currentTab === tab,
    onPress: () => onChangeTab(tab),
  })
  const position =
    chapterCount > 0 ? { at: clamp(currentChapterIndex + 1, 1, chapterCount), of: chapterCount } : undefined
  const transcription =
    showTranscriptionTab &&
    !IS_ANDROID &&
    (wrapTranscriptionTab?.(<PillTab tab="transcription" selected={currentTab === 'transcription'} />) ?? (
      <PillTab {...propsOf('transcription')} />
    ))
  return (
    <View className="h-12 flex-row items-center gap-1.5 sm:gap-2">
      <View className={cn('flex-row', !IS_ANDROID && 'min-w-12 flex-1')}>{leftAccessory}</View>
      <View
        role="tablist"
        className={cn('flex-row', IS_ANDROID ? 'border-border flex-1 border-b' : 'gap-1.5 sm:gap-2')}
      >
        <Tab {...propsOf('nowPlaying')} />
        {showChapterTab && <Tab {...propsOf('chapters')} position={position} />}
      </View>
      <View
        // A tab must be in a list, even a single one
        role={!rightAccessory && transcription ? 'tablist' : undefined}
        className={cn('flex-row justify-end', !IS_ANDROID && 'min-w-fit flex-1')}
      >
        {rightAccessory || transcription}
      </View>
    </View>
  )
}

export const BackControl = ({ onPress }: { onPress: () => void }) => (
  <Pressable
    role="button"
    accessibilityLabel="Back"
    android_ripple={{ borderless: true, radius: 24 }}
    className={cn('size-12 items-center justify-center rounded-full', !IS_ANDROID && glassPress)}
    onPress={onPress}
  >
    {IS_ANDROID ? (
      <Icon name="arrow.left" size={24} />
    ) : (
      <GlassCardBar className="size-11 items-center justify-center">
        <Icon name="chevron.left" size={24} />
      </GlassCardBar>
    )}
  </Pressable>
)

export const ReadControl = ({ onPress }: { onPress: () => void }) => (
  <Pressable
    role="button"
    accessibilityLabel="Switch to reading"
    accessibilityHint="Shows the book text"
    className={cn('rounded-full', glassPress)}
    onPress={onPress}
  >
    <GlassCardBar className="h-11 flex-row items-center gap-1.5 px-3 sm:px-4">
      <Icon name="book" size={18} />
      <Text className="text-[13px] font-semibold">Read</Text>
    </GlassCardBar>
  </Pressable>
)
