import { LOCAL_LIBRARY_KEY } from '#app/core/preferences/reading-direction.ts'
import type { LibraryEntry } from '#app/database/entries/library-entries.ts'
import { serverColorHex } from '#app/database/servers/server-colors.ts'
import { removedFromServer } from '#app/features/library/removed-from-server.ts'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { BookGrid, GridMessage } from '#app/features/shelves/grids/book-grid.tsx'
import { useBookScopeFilters } from '#app/features/shelves/grids/use-book-scope-filters.ts'
import { ColorPickerDialog } from '#app/ui/controls/color-picker.tsx'
import { ContentColumn } from '#app/ui/layout/layout.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { LibraryPageOrderSection } from './page-order-section.tsx'

function removedFrom(book: LibraryEntry) {
  const server = removedFromServer(book)
  return server && `Removed from ${server}`
}

function ColorSection() {
  const { preferences, update } = useSettings()
  const color = serverColorHex({ color: preferences.localLibraryColor })
  return (
    <ListSection
      header="Color"
      footer="Marks books imported on this device on their covers and in the Sources list."
    >
      <ListRow
        title="Accent color"
        icon="paintpalette.fill"
        iconColor={color}
        trailing={
          <ColorPickerDialog
            label="Accent color"
            key={color}
            initialValue={color}
            onSave={(value) => void update({ name: 'localLibraryColor', value })}
          />
        }
      />
    </ListSection>
  )
}

/** The books that belong to no server: imported here, or kept after their server removed them. */
export function LocalLibraryScreen() {
  const filters = useBookScopeFilters({ localOnly: true })
  return (
    <BookGrid
      title="Local Library"
      ids={filters.ids}
      filters={filters}
      searchPlaceholder="Search this device"
      cellSubtitle={removedFrom}
      header={
        <ContentColumn className="max-w-[668px]">
          <ColorSection />
          <LibraryPageOrderSection libraryKey={LOCAL_LIBRARY_KEY} />
        </ContentColumn>
      }
      emptyState={
        !filters.isLoading && (
          <GridMessage>
            No imported books yet. Use “Import from this Device” in Settings to add an EPUB, m4b, or a
            multi-file audiobook.
          </GridMessage>
        )
      }
    />
  )
}
