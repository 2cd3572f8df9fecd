import type { ReactNode } from 'react'
import { Pressable, View } from 'react-native'
import type { NoteRow } from '#app/features/reader/contents/entry-notes.ts'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { EmptyNote } from './pieces.tsx'

export type NotesProps = {
  bookmarkRows: readonly NoteRow[]
  highlightRows: readonly NoteRow[]
  /** Highlights from BookOrbit whose text wasn't found in this copy. */
  orbitHighlights?: readonly { uuid: string; text: string; note: string | null }[]
  /** Says which highlights couldn't be sent to their server. */
  unsentHighlights?: string | null
  canOpen: (row: NoteRow) => boolean
  onOpen: (row: NoteRow) => void
}

const ROW = 'min-h-14 justify-center gap-0.5 px-5 py-2.5'
const UNPLACED_FOOTER =
  "Some BookOrbit highlights have no exact place in this copy of the book. They're listed without a page and stay on BookOrbit."

export function NotesTab({
  bookmarkRows,
  highlightRows,
  orbitHighlights = [],
  unsentHighlights,
  canOpen,
  onOpen,
}: NotesProps) {
  const renderRow = (row: NoteRow, hints: { open: string; closed: string }, details: ReactNode) => (
    <Pressable
      key={row.uuid}
      role="button"
      accessibilityLabel={row.title}
      accessibilityHint={canOpen(row) ? hints.open : hints.closed}
      disabled={!canOpen(row)}
      onPress={() => onOpen(row)}
      className={cn(
        ROW,
        canOpen(row) ? 'hover:bg-foreground/5 -outline-offset-2 active:opacity-70' : 'opacity-55',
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
            { open: 'Open bookmark location', closed: 'Download a readable format to open bookmarks' },
            <Text variant="muted" className="text-xs">
              {row.page ? `Page ${row.page}` : 'Saved location'}
            </Text>,
          ),
        )}
        {!bookmarkRows.length && (
          <EmptyNote>Add bookmarks while reading to revisit key pages quickly.</EmptyNote>
        )}
      </ListSection>
      <ListSection
        header="Annotations"
        footer={unsentHighlights || (orbitHighlights.length ? UNPLACED_FOOTER : highlightsFooter)}
      >
        {highlightRows.map((row) =>
          renderRow(
            row,
            { open: 'Open highlighted location', closed: 'Download a readable format to open highlights' },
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
