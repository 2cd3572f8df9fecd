import { View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { serialChapterCounts } from '#app/features/serials/serial-kinds.ts'
import { useHomeMarkColors } from '#app/features/shelves/marks.tsx'
import { homeMarkScale, homeMetaRowHeight } from '#app/features/shelves/metrics.ts'
import { ProgressRing } from '#app/features/shelves/progress-ring.tsx'
import { countOf } from '#app/lib/text/format.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { useFontScale } from '#app/ui/text/text-scaling.ts'
import { Text } from '#app/ui/text/text.tsx'

function kindMark({ podcast, serverProvider, isRoyalRoad }: EntryBook) {
  if (podcast) return { name: 'mic.fill', accessibilityLabel: 'Podcast' }
  if (serverProvider === 'patreon_manual') return { name: 'doc.text', accessibilityLabel: 'Patreon' }
  return isRoyalRoad ? { name: 'doc.text', accessibilityLabel: 'Royal Road' } : null
}

/** Shows the progress of a serial, or the number of new episodes of a show. */
export function FeedMetaRow({ book }: { book: EntryBook }) {
  const fontScale = useFontScale()
  const scale = homeMarkScale(fontScale)
  const { accent, track, foreground, muted } = useHomeMarkColors()
  const mark = kindMark(book)
  const chapters = serialChapterCounts(book)
  const unplayed = book.podcast?.unplayedCount ?? 0
  return (
    <View
      className="flex-row items-center"
      style={{ minHeight: homeMetaRowHeight(fontScale), gap: 4 * scale }}
    >
      {mark && <Icon {...mark} size={Math.round(11 * scale)} color={muted} />}
      <View className="flex-1" />
      {chapters ? (
        <ProgressRing
          percent={Math.round((chapters.read / chapters.total) * 100)}
          size={Math.round(13 * scale)}
          fontSize={11}
          color={accent}
          trackColor={track}
          textColor={foreground}
          label={`${chapters.read}/${chapters.total}`}
          accessibilityLabel={`${chapters.read} of ${chapters.total} chapters read`}
        />
      ) : (
        unplayed > 0 && (
          <Text className="text-xs font-bold" accessibilityLabel={countOf(unplayed, 'unplayed episode')}>
            {`${unplayed > 99 ? '99+' : unplayed} new`}
          </Text>
        )
      )}
    </View>
  )
}
