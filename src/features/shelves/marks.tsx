import { View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { entryFormats } from '#app/features/covers/entry-formats.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { ReadaloudIcon } from '#app/ui/icons/readaloud-icon.tsx'
import { useFontScale } from '#app/ui/text/text-scaling.ts'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { getCoverProgress, homeDownloadState } from './book-progress.ts'
import type { HomeDownloadState } from './book-text.ts'
import { homeMarkScale, homeMetaRowHeight } from './metrics.ts'
import { ProgressRing } from './progress-ring.tsx'

export function useHomeMarkColors() {
  const { foreground, mutedForeground: muted, primary: accent, dark } = useColorTheme()
  const track = dark ? 'rgba(255,255,255,0.2)' : 'rgba(0,0,0,0.12)'
  const rule = dark ? 'rgba(255,255,255,0.22)' : 'rgba(0,0,0,0.18)'
  return { muted, foreground, accent, track, rule, dark }
}

type Look = { size?: number; color: string }

export function FormatMarksFor({
  ebook,
  audio,
  readaloud,
  size = 11,
  color,
}: Look & { ebook: boolean; audio: boolean; readaloud: boolean }) {
  if (!ebook && !audio && !readaloud) return null
  return (
    <View className="flex-row items-center gap-1">
      {(ebook || readaloud) && <Icon name="book.fill" size={size} color={color} />}
      {(audio || readaloud) && <Icon name="headphones" size={size} color={color} />}
      {readaloud && <ReadaloudIcon size={size + 1} color={color} />}
    </View>
  )
}

function FormatMarks({ book, ...look }: Look & { book: EntryBook }) {
  const { hasEbook, hasAudio, hasReadaloudFile } = entryFormats(book)
  return <FormatMarksFor ebook={hasEbook} audio={hasAudio} readaloud={hasReadaloudFile} {...look} />
}

function DownloadMark({
  state,
  size = 11,
  color,
  activeColor,
}: Look & { state: HomeDownloadState; activeColor: string }) {
  if (state === 'none') return null
  const active = state === 'downloading'
  return (
    <Icon
      name="arrow.down.to.line"
      size={size}
      color={active ? activeColor : color}
      accessibilityLabel={active ? 'Downloading' : 'Downloaded'}
    />
  )
}

type MetaRowProps = {
  book: EntryBook
  width?: number
  centered?: boolean
  large?: boolean
  inline?: boolean
}

/** Formats, download state and progress: spread under a cover, or close together when `large` or `inline`. */
export function HomeMetaRow({ book, width, centered = false, large = false, inline = false }: MetaRowProps) {
  const fontScale = useFontScale()
  const { muted, foreground, accent, track, rule } = useHomeMarkColors()
  const scaled = (size: number) => Math.round(size * homeMarkScale(fontScale))
  const markSize = large ? 14 : 11
  const compact = large || inline
  const download = homeDownloadState(book)
  const { progressPercentage, isCompleted, showProgressBadge } = getCoverProgress(book)
  const showsRing = showProgressBadge || isCompleted
  const divider = { width: 1, height: scaled(10), backgroundColor: rule }
  return (
    <View
      className="flex-row items-center"
      style={{
        gap: scaled(5),
        minHeight: homeMetaRowHeight(fontScale),
        width: compact ? undefined : width,
        alignSelf: centered ? 'center' : undefined,
      }}
    >
      <FormatMarks book={book} size={scaled(markSize)} color={muted} />
      {download !== 'none' && <View style={divider} />}
      <DownloadMark state={download} size={scaled(markSize - 1)} color={muted} activeColor={foreground} />
      {compact ? (
        showsRing && <View className="mx-0.5 first:hidden" style={divider} />
      ) : (
        <View className="flex-1" />
      )}
      {showsRing && (
        <ProgressRing
          percent={progressPercentage}
          completed={isCompleted}
          size={scaled(large ? 16 : 13)}
          fontSize={11}
          color={accent}
          trackColor={track}
          textColor={foreground}
        />
      )}
    </View>
  )
}
