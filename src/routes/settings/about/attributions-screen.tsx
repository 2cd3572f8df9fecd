import { Linking } from 'react-native'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { ATTRIBUTIONS } from './attributions.ts'

export const AttributionsScreen = () => (
  <SettingsScreen>
    {ATTRIBUTIONS.map(({ id, title, items }) => (
      <ListSection key={id} header={title}>
        {items.map(({ name, role, note, license, url }) => (
          <ListRow
            key={name}
            title={name}
            subtitle={note ? `${role}\n${note}` : role}
            allowMultilineSubtitle
            trailing={
              <Text variant="muted" className="text-2xs max-w-24 text-right">
                {license}
              </Text>
            }
            chevron={!!url}
            onPress={url ? () => void Linking.openURL(url).catch(() => {}) : undefined}
          />
        ))}
      </ListSection>
    ))}
    <Text variant="muted" className="px-5 text-sm">
      Full licenses for every bundled dependency are listed under Open source licenses.
    </Text>
  </SettingsScreen>
)
