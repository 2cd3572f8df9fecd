import { type ReactNode, useCallback, useEffect, useMemo, useState } from 'react'
import { Pressable, useWindowDimensions, View } from 'react-native'
import Animated, { SlideInRight, SlideOutRight, useReducedMotion } from 'react-native-reanimated'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { AudioPoster } from '#app/features/covers/audio-poster.tsx'
import { chapterButtonState } from '#app/features/playback/listening-modes.ts'
import { SquareCover } from '#app/features/player/square-cover.tsx'
import { useTallSession } from '#app/features/player/tall-session.ts'
import {
  askTranscribeChoice,
  TranscribeChoiceMenu,
  transcribeOffered,
  useTranscribeEbookChoice,
} from '#app/features/transcripts/panel/transcribe-choice.tsx'
import { ListenTranscriptionHalf } from '#app/features/transcripts/panel/transcription-half.tsx'
import { FloatingBackButton } from '#app/ui/layout/floating-back-button.tsx'
import { centredColumnGutter, PLAYER_COLUMN_MAX_WIDTH } from '#app/ui/layout/layout-metrics.ts'
import { cn } from '#app/ui/theme/variants.ts'
import { ListenChaptersPanel } from './chapters-panel.tsx'
import { type ListenTabKey, ListenTabs, ReadControl } from './listen-tabs.tsx'
import type { ListenViewModel } from './listen-view-model.ts'
import { ListenNowPlayingPanel } from './now-playing-panel.tsx'
import { CONTROLS_HEIGHT, playerLayout } from './player-layout.ts'
import { StandaloneFrame } from './standalone-frame.tsx'
import { TransportRow } from './transport-row.tsx'
import { type NativeHeader, useListenSections } from './use-listen-sections.ts'
import { ListenUtilityRow } from './utility-row.tsx'

const sideMargin = 20
const chapterChangeMs = 500

/** A wash of the cover's colours behind the top of the player. */
const CoverGlow = ({ book }: { book: EntryBook }) => (
  <View aria-hidden className="pointer-events-none absolute inset-0 overflow-hidden">
    <View className="absolute inset-0 opacity-25 dark:opacity-30">
      <AudioPoster book={book} blurRadius={80} />
    </View>
    <View className="to-background absolute inset-0 bg-linear-to-b from-transparent to-85%" />
  </View>
)

function Handle({ label, onPress }: { label: string; onPress?: () => void }) {
  const bar = <View className="bg-foreground/20 h-[5px] w-9 rounded-full" />
  const box = 'h-5 w-16 items-center justify-center self-center rounded-full'
  if (!onPress) return <View className={box}>{bar}</View>
  return (
    <Pressable role="button" accessibilityLabel={label} hitSlop={12} className={box} onPress={onPress}>
      {bar}
    </Pressable>
  )
}

type ListenPlayerViewProps = {
  book: EntryBook
  model: ListenViewModel
  showChapterNavigation: boolean
  fennowMode: boolean
  currentSpeed: number
  onSetSpeed: (speed: number) => void
  onSeekToChapter: (index: number) => void
  onClose: () => void
  onSwipeDown: () => void
  banner?: ReactNode
  /** Given while the player sits inside the media screen. */
  nativeHeader?: NativeHeader
  initialTab?: ListenTabKey
}

export function ListenPlayerView(props: ListenPlayerViewProps) {
  const {
    book,
    model,
    showChapterNavigation: hasChapters,
    fennowMode,
    onSeekToChapter,
    onClose,
    banner,
    nativeHeader,
    initialTab,
  } = props
  const insets = useSafeAreaInsets()
  const split = useTallSession()
  const reducedMotion = useReducedMotion()
  const width = useWindowDimensions().width - insets.left - insets.right
  const [bodyHeight, setBodyHeight] = useState(0)
  const transcribes = transcribeOffered(book, Boolean(nativeHeader?.onReadTap))
  const { ebook, download } = useTranscribeEbookChoice(book, transcribes)
  const reveal = split?.goRead
  const transcription = useMemo(() => {
    if (!transcribes) return undefined
    if (!ebook) return { reveal }
    const ask = (onTranscribe: () => void) =>
      void askTranscribeChoice({ ebook, onDownload: download, onTranscribe })
    return { reveal, ask }
  }, [transcribes, reveal, ebook, download])
  const { section, select, headerMode, chaptersBeside } = useListenSections({
    initialTab,
    hasChapters,
    width,
    nativeHeader,
    onClose,
    transcription,
  })
  const { coverColumn, listWidth, gutter, isLow } = playerLayout({
    width,
    bodyHeight,
    chaptersBeside,
    showsNowPlaying: section === 'nowPlaying',
  })

  const [isNavigating, setNavigating] = useState(false)
  useEffect(() => {
    if (!isNavigating) return undefined
    const timer = setTimeout(() => setNavigating(false), chapterChangeMs)
    return () => clearTimeout(timer)
  }, [isNavigating])
  const selectChapter = useCallback(
    (index: number) => {
      setNavigating(true)
      onSeekToChapter(index)
    },
    [onSeekToChapter],
  )
  const chapterList = (
    <ListenChaptersPanel
      chapters={model.chapters}
      currentChapterIndex={model.currentChapterIndex}
      isNavigating={isNavigating}
      onSelectChapter={selectChapter}
    />
  )

  const player = (
    <View
      className="bg-background flex-1 overflow-y-auto"
      style={{ paddingTop: Math.max(insets.top, 12), paddingLeft: insets.left, paddingRight: insets.right }}
    >
      <CoverGlow book={book} />
      {nativeHeader ? (
        <Handle label="Show reader" onPress={split?.goRead} />
      ) : (
        <Handle label="Reveal reader" onPress={props.onSwipeDown} />
      )}
      <View
        className="gap-3"
        style={{
          paddingHorizontal:
            sideMargin + (coverColumn ? 0 : centredColumnGutter(width, PLAYER_COLUMN_MAX_WIDTH)),
        }}
      >
        {!headerMode && (
          <ListenTabs
            chapterCount={model.chapters.length}
            currentChapterIndex={model.currentChapterIndex}
            currentTab={section}
            onChangeTab={select}
            showChapterTab={hasChapters}
            showTranscriptionTab={transcribes}
            wrapTranscriptionTab={
              ebook
                ? (tab) => (
                    <TranscribeChoiceMenu
                      ebook={ebook}
                      onDownload={download}
                      onTranscribe={() => select('transcription')}
                    >
                      <View>{tab}</View>
                    </TranscribeChoiceMenu>
                  )
                : undefined
            }
            leftAccessory={<FloatingBackButton onPress={onClose} />}
            rightAccessory={nativeHeader?.onReadTap && <ReadControl onPress={nativeHeader.onReadTap} />}
          />
        )}
        {banner}
      </View>
      <View
        className="flex-1 flex-row"
        style={{
          minHeight: CONTROLS_HEIGHT,
          paddingBottom: insets.bottom + (coverColumn || isLow ? 8 : sideMargin),
        }}
        onLayout={({ nativeEvent }) => setBodyHeight(nativeEvent.layout.height)}
      >
        {coverColumn > 0 && (
          <View className="pl-5" style={{ width: coverColumn }}>
            <SquareCover book={book} />
          </View>
        )}
        <View
          className={cn('min-w-0 flex-1', !coverColumn && !isLow && 'gap-4')}
          style={{ paddingHorizontal: sideMargin + gutter }}
        >
          {section === 'transcription' && <ListenTranscriptionHalf book={book} active compact />}
          {section === 'chapters' && chapterList}
          {section === 'nowPlaying' && (
            <ListenNowPlayingPanel book={book} model={model} hideCover={coverColumn > 0 || isLow} />
          )}
          <TransportRow
            model={model}
            chapterButtons={chapterButtonState({ hasChapters, fennowMode })}
            onSeekToChapter={onSeekToChapter}
            compact={isLow}
          />
          <ListenUtilityRow
            currentSpeed={props.currentSpeed}
            onSetSpeed={props.onSetSpeed}
            fennowMode={fennowMode}
            onScreen={nativeHeader?.front}
          />
        </View>
        {chaptersBeside && (
          <Animated.View
            entering={reducedMotion ? undefined : SlideInRight.duration(260)}
            exiting={reducedMotion ? undefined : SlideOutRight.duration(220)}
            style={{ width: listWidth, marginRight: 16 }}
          >
            {chapterList}
          </Animated.View>
        )}
      </View>
    </View>
  )
  return nativeHeader ? player : <StandaloneFrame onSwipeDown={props.onSwipeDown}>{player}</StandaloneFrame>
}
