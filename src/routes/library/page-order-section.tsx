import { libraryReadsRightToLeft, withLibraryRightToLeft } from '#app/core/preferences/reading-direction.ts'
import { SwitchRow } from '#app/features/settings/rows.tsx'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { ListSection } from '#app/ui/lists/list-section.tsx'

/** `libraryKey` is a server's uuid, or `LOCAL_LIBRARY_KEY`. */
export function LibraryPageOrderSection({ libraryKey }: { libraryKey: string }) {
  const { preferences, update } = useSettings()
  const libraries = preferences.rightToLeftLibraries
  const isOn = libraryReadsRightToLeft(libraries, libraryKey)
  const change = (on: boolean) =>
    on !== isOn &&
    update({
      name: 'rightToLeftLibraries',
      value: withLibraryRightToLeft(libraries, libraryKey, on),
    })
  return (
    <ListSection
      header="Page Order"
      footer="Comics in this library turn pages right to left, the way manga reads. A book can still choose its own order in its reader settings."
    >
      <SwitchRow
        title="Right to left"
        icon="book"
        testID="library-right-to-left"
        value={isOn}
        onValueChange={change}
      />
    </ListSection>
  )
}
