import { useCallback, useEffect, useMemo, useState } from 'react'
import { useMediaHeaderItems } from '#app/features/reader/chrome/media-header.tsx'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { useDisplayFeatures } from '#app/ui/layout/display-features.ts'
import type { MediaHeaderItem } from '#app/ui/layout/media-bars.tsx'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import type { ListenTabKey } from './listen-tabs.tsx'

const besideMinWidth = 760

export type NativeHeader = { front: boolean; onReadTap?: () => void }

/**
 * The section that the player shows. On displays with the system bars at the side, the media header switches the
 * sections instead of the tabs, and the chapters may be beside the player.
 */
export function useListenSections({
  initialTab = 'nowPlaying',
  hasChapters,
  width,
  nativeHeader,
  onClose,
  transcription,
}: {
  initialTab?: ListenTabKey
  hasChapters: boolean
  width: number
  nativeHeader?: NativeHeader
  onClose: () => void
  /** Given where a transcript is offered. */
  transcription?: {
    /** Shows it outside the player, in place of a section. */
    reveal?: () => void
    /** Lets the user choose between the transcript and the ebook first. */
    ask?: (onTranscribe: () => void) => void
  }
}) {
  const { selectionAsync } = useHapticsSetting()
  const { preferences, update } = useSettings()
  const { duoChaptersBeside, duoChaptersShown } = preferences
  const { primary: tintColor } = useColorTheme()
  const [chosen, setChosen] = useState(initialTab)

  const headerMode = useDisplayFeatures().verticalBarEdge !== 'none' && nativeHeader !== undefined
  const besideAllowed = duoChaptersBeside && headerMode && hasChapters && width >= besideMinWidth
  const available = {
    nowPlaying: true,
    chapters: hasChapters && !besideAllowed,
    transcription: !!transcription,
  }
  const section: ListenTabKey = available[chosen] ? chosen : 'nowPlaying'
  const reveal = transcription?.reveal

  const movesBeside = besideAllowed && chosen === 'chapters'
  useEffect(() => {
    if (movesBeside) void update({ name: 'duoChaptersShown', value: true })
  }, [movesBeside, update])

  const select = useCallback(
    (tab: ListenTabKey) => {
      void selectionAsync()
      if (tab === 'transcription' && reveal) reveal()
      else setChosen(tab)
    },
    [selectionAsync, reveal],
  )

  const { front, onReadTap } = nativeHeader ?? {}
  const items = useMemo(() => {
    if (!headerMode || !front) return null
    const button = (
      label: string,
      icon: string,
      accessibilityLabel: string,
      onPress: () => void,
      selected = false,
    ): MediaHeaderItem => ({
      type: 'button',
      label,
      icon: { type: 'sfSymbol', name: icon },
      accessibilityLabel,
      onPress,
      ...(selected && { selected, tintColor }),
    })
    const toggleBeside = () => {
      void selectionAsync()
      void update({ name: 'duoChaptersShown', value: !duoChaptersShown })
    }
    const chapters = besideAllowed
      ? button(
          'Chapters',
          'list.bullet',
          duoChaptersShown ? 'Hide chapters' : 'Show chapters',
          toggleBeside,
          duoChaptersShown,
        )
      : button('Chapters', 'list.bullet', 'Chapters', () => select('chapters'), section === 'chapters')
    const toggleTranscript = () => select(section === 'transcription' ? 'nowPlaying' : 'transcription')
    const ask = transcription?.ask
    const transcribe = ask
      ? button('Transcribe', 'quote.bubble', 'Transcribe or download the ebook', () =>
          ask(() => select('transcription')),
        )
      : button('Transcribe', 'quote.bubble', 'Transcription', toggleTranscript, section === 'transcription')
    return {
      left: [button('Back', 'chevron.left', 'Back', onClose)],
      right: [
        button('Playing', 'play.fill', 'Playing', () => select('nowPlaying'), section === 'nowPlaying'),
        ...(hasChapters ? [chapters] : []),
        ...(transcription ? [transcribe] : []),
        ...(onReadTap ? [button('Read', 'book', 'Switch to reading', onReadTap)] : []),
      ],
    }
  }, [
    headerMode,
    front,
    onReadTap,
    onClose,
    hasChapters,
    transcription,
    besideAllowed,
    duoChaptersShown,
    section,
    tintColor,
    select,
    selectionAsync,
    update,
  ])
  useMediaHeaderItems('listen', items)

  return { section, select, headerMode, chaptersBeside: besideAllowed && duoChaptersShown }
}
