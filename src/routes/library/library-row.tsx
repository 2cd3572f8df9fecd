import { memo } from 'react'
import { Pressable, View, type ViewStyle } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { useBookTapAction } from '#app/features/book-menu/tap-action.ts'
import { BookCover } from '#app/features/covers/book-cover.tsx'
import { entryCoverBooks, entryFormats } from '#app/features/covers/entry-formats.ts'
import { homeBookLabel } from '#app/features/shelves/book-progress.ts'
import { HomeMetaRow } from '#app/features/shelves/marks.tsx'
import { ignoreRelease, onRightClickOrMenuKey } from '#app/ui/controls/long-press.ts'
import { coverWidthForHeight } from '#app/ui/covers/cover-metrics.ts'
import type { CoverKind } from '#app/ui/covers/cover-view.tsx'
import { Text } from '#app/ui/text/text.tsx'

/** At the default text size. Larger text makes rows taller. */
export const LIBRARY_ROW_HEIGHT = 80
const SLOT = 64
const PORTRAIT_WIDTH = coverWidthForHeight(SLOT)
const slot = { width: SLOT, height: SLOT }
const portrait = { width: PORTRAIT_WIDTH, height: SLOT, start: 11 }
const squareBehind = { width: PORTRAIT_WIDTH, height: PORTRAIT_WIDTH, end: 0, top: 4 }
const ROW_CLASS = 'min-h-20 flex-row items-center gap-3 ps-3 pe-4 py-1.5'

function RowCovers({ book }: { book: EntryBook }) {
  const formats = entryFormats(book)
  const copies = entryCoverBooks(book, formats)
  const cover = (kind: CoverKind, place: ViewStyle) => (
    <View className="bg-secondary border-border absolute overflow-hidden rounded border" style={place}>
      <BookCover book={copies[kind]} kind={kind} displayWidth={kind === 'audio' ? SLOT : PORTRAIT_WIDTH} />
    </View>
  )
  return (
    <View style={slot}>
      {formats.hasBothCovers && cover('audio', squareBehind)}
      {formats.coverKind === 'ebook' ? cover('ebook', portrait) : cover('audio', slot)}
    </View>
  )
}

function byline({ authors: [author], series: [series] }: EntryBook): string | undefined {
  if (!author || !series) return author?.name
  return `${author.name} · ${series.name}${series.position ? ` #${series.position}` : ''}`
}

export const LibraryListRow = memo(function LibraryListRow({ book }: { book: EntryBook }) {
  const { action, onPress, onLongPressDetails } = useBookTapAction(book)
  const secondLine = byline(book)
  return (
    <Pressable
      role="button"
      accessibilityLabel={homeBookLabel(book)}
      accessibilityHint={action.kind === 'open' ? 'Open book' : 'Open book details'}
      className={`${ROW_CLASS} hover:bg-secondary/40 rounded-xl -outline-offset-2 select-none active:opacity-70`}
      onPress={onPress}
      onLongPress={() => {
        ignoreRelease()
        onLongPressDetails()
      }}
      {...onRightClickOrMenuKey(onLongPressDetails)}
    >
      <RowCovers book={book} />
      <View className="min-w-0 flex-1 items-start gap-0.5">
        <Text numberOfLines={1} className="font-semibold">
          {book.title}
        </Text>
        {!!secondLine && (
          <Text variant="muted" numberOfLines={1} className="text-sm">
            {secondLine}
          </Text>
        )}
        <HomeMetaRow book={book} inline />
      </View>
    </Pressable>
  )
})

export const LibraryRowSkeleton = () => (
  <View className={ROW_CLASS}>
    <View style={slot}>
      <View className="bg-secondary absolute rounded" style={portrait} />
    </View>
    <View className="flex-1 gap-2">
      <View className="bg-secondary h-3.5 w-3/5 rounded" />
      <View className="bg-secondary/60 h-3 w-2/5 rounded" />
    </View>
  </View>
)
