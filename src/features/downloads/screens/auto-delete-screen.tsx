import { useGetLibraryBookCountQuery } from '#app/features/library/index-endpoints.ts'
import { SwitchRow } from '#app/features/settings/rows.tsx'
import { useAdvancedSettings } from '#app/features/settings/tiers.ts'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { ChoiceMenu } from '#app/ui/menus/choice-menu.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { confirmEnableAutoDelete } from './confirm-auto-delete.ts'

const DELAYS = [
  { value: 'immediate', label: 'Immediately' },
  { value: '24h', label: 'After 24 hours' },
] as const

export function AutoDeleteSettings() {
  const { preferences, update } = useSettings()
  const { autoDelete } = preferences
  const { data: sideloaded = 0 } = useGetLibraryBookCountQuery({ localOnly: true })
  const { shows } = useAdvancedSettings()
  const write = (change: Partial<typeof autoDelete>) =>
    update({ name: 'autoDelete', value: { ...autoDelete, ...change } })
  const delay = DELAYS.find(({ value }) => value === autoDelete.delay) ?? DELAYS[0]
  return (
    <SettingsScreen>
      <ListSection
        header="Finished books"
        footer="Removes a book's downloaded files once you finish it. Books from a server stay in your library and can be re-downloaded."
      >
        <SwitchRow
          title="Auto-delete finished books"
          subtitle="Clear downloads when you complete a book"
          icon="trash"
          value={autoDelete.completedBooks}
          onValueChange={(on) =>
            on
              ? confirmEnableAutoDelete(sideloaded > 0, 'autoDeleteOnlyCopies', () =>
                  write({ completedBooks: true }),
                )
              : write({ completedBooks: false })
          }
        />
      </ListSection>
      {shows('downloads.deleteTiming') && (
        <ListSection header="Timing" footer="Applies to finished books and to any list set to auto-delete.">
          <ChoiceMenu options={DELAYS} selected={delay.value} onSelect={(value) => write({ delay: value })}>
            <ListRow
              title={`Delete timing: ${delay.label}`}
              subtitle="How soon to remove downloads after auto-delete is triggered"
              allowMultilineSubtitle
              icon="clock"
              onPress={() => {}}
            />
          </ChoiceMenu>
        </ListSection>
      )}
    </SettingsScreen>
  )
}
