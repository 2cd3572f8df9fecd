import { useRouter } from 'expo-router'
import {
  useGetGlobalPreferencesQuery,
  useUpdateGlobalPreferenceMutation,
} from '#app/store/preference-endpoints.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { TabLink } from '#app/ui/tabs/tab-link.tsx'

export const DiagnosticsSettings = () => (
  <SettingsScreen>
    <ListSection footer="Nothing here changes how the app behaves. These help when something goes wrong.">
      <TabLink href="settings/footprint" asChild>
        <ListRow
          title="App Footprint"
          subtitle="Live memory, storage, and active components"
          icon="gauge.with.needle"
          allowMultilineSubtitle
        />
      </TabLink>
      <TabLink href="settings/logging" asChild>
        <ListRow title="Logging" subtitle="View logs" icon="ladybug" allowMultilineSubtitle />
      </TabLink>
    </ListSection>
  </SettingsScreen>
)

export function LoggingSettings() {
  const router = useRouter()
  const debugging = useGetGlobalPreferencesQuery().data?.logLevel === 'debug'
  const [updatePreference] = useUpdateGlobalPreferenceMutation()
  return (
    <SettingsScreen>
      <ListSection header="Logging">
        <ListRow
          title={debugging ? 'Disable debug logging' : 'Enable debug logging'}
          subtitle="Captures verbose logs for troubleshooting. Works in release builds."
          icon="ladybug"
          chevron
          allowMultilineSubtitle
          onPress={() => void updatePreference({ name: 'logLevel', value: debugging ? 'info' : 'debug' })}
        />
        <ListRow title="View logs" icon="doc.text" onPress={() => router.push('/log')} />
      </ListSection>
    </SettingsScreen>
  )
}
