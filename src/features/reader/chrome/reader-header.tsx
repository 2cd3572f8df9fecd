import { memo, useMemo, useState } from 'react'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { closeMediaScreen } from '#app/features/navigation/open-media.ts'
import { type TextFormat, VoduroBookContext } from '#app/features/reader/book-context.ts'
import { NavigationItem } from '#app/features/reader/contents/navigation-sheet.tsx'
import { SettingsItem } from '#app/features/reader/settings/settings-sheet.tsx'
import type { Locator } from '#app/lib/publication/locator.ts'
import { BACK_ICON } from '#app/ui/icons/platform-icons.tsx'
import { DuoVoduroSideRail, headerButton } from '#app/ui/layout/media-bars.tsx'
import type { SheetHandle } from '#app/ui/sheets/true-sheet.tsx'
import { useMediaHeaderItems } from './media-header.tsx'

/** The reader's buttons, in the media header or the side rail, and the two sheets that they open. */
export const ReaderHeader = memo(function ReaderHeader({
  book,
  format,
  audioBookUuid,
  placeOnPage,
  isBookmarked,
  onToggleBookmark,
  shown,
  sideRail,
  onSearch,
}: {
  book: EntryBook
  format: TextFormat
  audioBookUuid: string | null
  placeOnPage: () => Locator
  isBookmarked: boolean
  onToggleBookmark: () => void
  shown: boolean
  sideRail: boolean
  onSearch: () => void
}) {
  const [settings, setSettings] = useState<Pick<SheetHandle, 'present'> | null>(null)
  const [navigation, setNavigation] = useState<Pick<SheetHandle, 'present'> | null>(null)
  const items = useMemo(
    () => ({
      left: [headerButton('Back', BACK_ICON, 'Back', closeMediaScreen)],
      right: [
        headerButton('Font', 'textformat', 'Reading settings', () => settings?.present()),
        headerButton('Search', 'magnifyingglass', 'Search in book', () => onSearch()),
        headerButton('Chapters', 'list.bullet', 'Table of contents', () => navigation?.present()),
        headerButton(
          'Bookmark',
          isBookmarked ? 'bookmark.fill' : 'bookmark',
          isBookmarked ? 'Remove bookmark' : 'Add bookmark',
          onToggleBookmark,
        ),
      ],
    }),
    [settings, navigation, onSearch, isBookmarked, onToggleBookmark],
  )
  useMediaHeaderItems('read', shown && !sideRail ? items : null)
  const context = useMemo(
    () => ({ book, format, audioBookUuid, placeOnPage }),
    [book, format, audioBookUuid, placeOnPage],
  )
  return (
    <VoduroBookContext value={context}>
      <SettingsItem controlRef={setSettings} />
      <NavigationItem mode="text" controlRef={setNavigation} />
      {shown && sideRail && <DuoVoduroSideRail top={items.left} bottom={items.right} />}
    </VoduroBookContext>
  )
})
