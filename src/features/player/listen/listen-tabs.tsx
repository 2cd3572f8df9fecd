import { clamp } from 'es-toolkit/math'
import type { ReactNode } from 'react'
import { Pressable } from 'react-native'
import { SectionTab, SectionTabRow } from '#app/ui/controls/section-tabs.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { GlassCardBar, glassPress } from '#app/ui/theme/glass.tsx'
import { cn } from '#app/ui/theme/variants.ts'

export type ListenTabKey = 'nowPlaying' | 'chapters' | 'transcription'

const tabs = {
  nowPlaying: { label: 'Playing', icon: 'play.fill' },
  chapters: { label: 'Chapters', icon: 'list.bullet', short: true },
  transcription: { label: 'Transcribe', icon: 'quote.bubble' },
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
  const propsOf = (tab: ListenTabKey) => ({
    ...tabs[tab],
    selected: currentTab === tab,
    accessibilityHint: 'Switch listen section',
  })
  const choose = (tab: ListenTabKey) => () => onChangeTab(tab)
  const position =
    chapterCount > 0 ? { at: clamp(currentChapterIndex + 1, 1, chapterCount), of: chapterCount } : undefined
  const transcription =
    showTranscriptionTab &&
    (wrapTranscriptionTab?.(<SectionTab {...propsOf('transcription')} />) ?? (
      <SectionTab {...propsOf('transcription')} onPress={choose('transcription')} />
    ))
  return (
    <SectionTabRow
      start={leftAccessory}
      end={rightAccessory || transcription}
      endIsTab={!rightAccessory && !!transcription}
    >
      <SectionTab {...propsOf('nowPlaying')} onPress={choose('nowPlaying')} />
      {showChapterTab && (
        <SectionTab {...propsOf('chapters')} position={position} onPress={choose('chapters')} />
      )}
    </SectionTabRow>
  )
}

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
