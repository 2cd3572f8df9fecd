import type { ReactNode } from 'react'
import { Pressable, View } from 'react-native'
import { isAudioLocator } from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { BookmarkRow } from '#app/routes/book/details-data.ts'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { Text } from '#app/ui/text.tsx'
import { cn } from '#app/ui/variants.ts'
import { EmptyNote } from './pieces.tsx'

export type NotesProps = {
  bookmarkRows: readonly BookmarkRow[]
  highlightRows: readonly BookmarkRow[]
  /** Highlights from BookOrbit whose text wasn't found in this copy. */
  orbitHighlights?: readonly { uuid: string; text: string; note: string | null }[]
  canOpenReadAnnotations: boolean
  /** For bookmarks that were set while listening. */
  canOpenInPlayer: boolean
  onOpenReadLocator: (locator: Locator) => void
}

const ROW = 'min-h-14 justify-center gap-0.5 px-5 py-2.5'
const UNPLACED_FOOTER =
  "Some BookOrbit highlights have no exact place in this copy of the book. They're listed without a page and stay on BookOrbit."

export function NotesTab({
  bookmarkRows,
  highlightRows,
  orbitHighlights = [],
  canOpenReadAnnotations,
  canOpenInPlayer,
  onOpenReadLocator,
}: NotesProps) {
  const canOpenRow = ({ locator }: BookmarkRow) =>
    canOpenReadAnnotations || (canOpenInPlayer && isAudioLocator(locator))
  const renderRow = (row: BookmarkRow, canOpen: boolean, hint: string, details: ReactNode) => (
    <Pressable
      key={row.uuid}
      role="button"
      accessibilityLabel={row.title}
      accessibilityHint={hint}
      disabled={!canOpen}
      onPress={() => onOpenReadLocator(row.locator)}
      className={cn(
        ROW,
        canOpen ? 'hover:bg-foreground/5 -outline-offset-2 active:opacity-70' : 'opacity-55',
      )}
    >
      <Text numberOfLines={1} className="text-sm font-medium">
        {row.title}
      </Text>
      {details}
    </Pressable>
  )
  const highlightsFooter = highlightRows.length ? 'Highlights and notes from this book' : 'No highlights yet'
  return (
    <>
      <ListSection
        header="Bookmarks"
        footer={bookmarkRows.length ? 'Bookmarks sync to your current reading position' : 'No bookmarks yet'}
      >
        {bookmarkRows.map((row) =>
          renderRow(
            row,
            canOpenRow(row),
            canOpenRow(row) ? 'Open bookmark location' : 'Download a readable format to open bookmarks',
            <Text variant="muted" className="text-xs">
              {row.page ? `Page ${row.page}` : 'Saved location'}
            </Text>,
          ),
        )}
        {!bookmarkRows.length && (
          <EmptyNote>Add bookmarks while reading to revisit key pages quickly.</EmptyNote>
        )}
      </ListSection>
      <ListSection header="Annotations" footer={orbitHighlights.length ? UNPLACED_FOOTER : highlightsFooter}>
        {highlightRows.map((row) =>
          renderRow(
            row,
            canOpenRow(row),
            canOpenRow(row) ? 'Open highlighted location' : 'Download a readable format to open highlights',
            <>
              <Text variant="muted" numberOfLines={2} className="text-sm">
                {row.subtitle ?? 'Highlighted text'}
              </Text>
              {!!row.page && <Text variant="muted" className="text-xs">{`Page ${row.page}`}</Text>}
            </>,
          ),
        )}
        {orbitHighlights.map(({ uuid, text, note }) => (
          <View key={uuid} accessible accessibilityLabel={text} className={ROW}>
            <Text numberOfLines={2} className="text-sm font-medium">
              {text}
            </Text>
            <Text variant="muted" numberOfLines={2} className="text-xs">
              {note || 'From BookOrbit, no page in this copy'}
            </Text>
          </View>
        ))}
        {!highlightRows.length && !orbitHighlights.length && (
          <EmptyNote>Your highlights will appear here.</EmptyNote>
        )}
      </ListSection>
    </>
  )
}
