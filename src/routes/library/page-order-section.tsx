import { libraryReadsRightToLeft, withLibraryRightToLeft } from '#app/core/preferences/reading-direction.ts'
import {
  useGetGlobalPreferencesQuery,
  useUpdateGlobalPreferenceMutation,
} from '#app/store/preference-endpoints.ts'
import { AccentSwitch } from '#app/ui/controls/switch.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'

/** `libraryKey` is a server's uuid, or `LOCAL_LIBRARY_KEY`. */
export function LibraryPageOrderSection({
  libraryKey,
  className,
}: {
  libraryKey: string
  className?: string
}) {
  const libraries = useGetGlobalPreferencesQuery().data?.rightToLeftLibraries
  const [updatePreference] = useUpdateGlobalPreferenceMutation()
  const isOn = libraryReadsRightToLeft(libraries, libraryKey)
  const change = (on: boolean) =>
    on !== isOn &&
    updatePreference({
      name: 'rightToLeftLibraries',
      value: withLibraryRightToLeft(libraries, libraryKey, on),
    })
  return (
    <ListSection
      className={className}
      header="Page Order"
      footer="Comics in this library turn pages right to left, the way manga reads. A book can still choose its own order in its reader settings."
    >
      <ListRow
        title="Right to left"
        icon="book"
        trailing={
          <AccentSwitch
            value={isOn}
            onValueChange={change}
            testID="library-right-to-left"
            accessibilityLabel="Right to left"
          />
        }
      />
    </ListSection>
  )
}
