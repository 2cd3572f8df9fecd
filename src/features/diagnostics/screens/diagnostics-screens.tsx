import { useRouter } from 'expo-router'
import { LinkRow } from '#app/features/settings/rows.tsx'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'

export const DiagnosticsSettings = () => (
  <SettingsScreen>
    <ListSection footer="Nothing here changes how the app behaves. These help when something goes wrong.">
      <LinkRow
        title="App Footprint"
        subtitle="Live memory, storage, and active components"
        icon="gauge.with.needle"
        href="settings/footprint"
      />
      <LinkRow title="Logging" subtitle="View logs" icon="ladybug" href="settings/logging" />
    </ListSection>
  </SettingsScreen>
)

export function LoggingSettings() {
  const router = useRouter()
  const { preferences, update } = useSettings()
  const debugging = preferences.logLevel === 'debug'
  return (
    <SettingsScreen>
      <ListSection header="Logging">
        <ListRow
          title={debugging ? 'Disable debug logging' : 'Enable debug logging'}
          subtitle="Captures verbose logs for troubleshooting. Works in release builds."
          icon="ladybug"
          chevron
          allowMultilineSubtitle
          onPress={() => void update({ name: 'logLevel', value: debugging ? 'info' : 'debug' })}
        />
        <ListRow title="View logs" icon="doc.text" onPress={() => router.push('/log')} />
      </ListSection>
    </SettingsScreen>
  )
}
