import { View } from 'react-native'
import { Icon } from '#app/ui/icons/icon.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { CAPITALS } from '#app/ui/theme/platform-classes.ts'
import { cn } from '#app/ui/theme/variants.ts'

const LECTERN_CLOUD_COMING_SOON_FEATURES = [
  {
    icon: 'icloud.and.arrow.up',
    title: 'Upload from your phone',
    description: 'Send ebook and audiobook files straight to your own cloud library in one guided flow.',
  },
  {
    icon: 'waveform',
    title: 'Create readalouds',
    description:
      'Align narration with the text into a synced readaloud that follows along sentence by sentence.',
  },
  {
    icon: 'list.bullet.rectangle',
    title: 'Process in batches',
    description: 'Queue several books at once and track their progress as they finish.',
  },
  {
    icon: 'arrow.down.circle',
    title: 'Download anywhere',
    description: "Pull finished books back down to your device whenever you're ready.",
  },
]

/** Replaces the hosted service's page where the service isn't offered. */
export const LecternCloudSettingsScreen = () => (
  <SettingsScreen>
    <ListSection>
      <View className="items-center gap-3 p-6">
        <View className="bg-primary/15 size-20 items-center justify-center rounded-full">
          <Icon name="cloud.fill" size={40} className="text-primary" />
        </View>
        <Text role="heading" variant="h3">
          Lectern Cloud
        </Text>
        <Text
          className={cn(
            'bg-primary/15 text-primary rounded-full px-3 py-1 text-xs font-semibold',
            CAPITALS,
            'tracking-wider',
          )}
        >
          Coming soon
        </Text>
        <Text variant="muted" className="text-center">
          Your personal book cloud. Upload your library, turn audiobooks and ebooks into synced readalouds,
          and download the results to any of your devices.
        </Text>
      </View>
    </ListSection>
    <ListSection
      header="What's coming"
      footer="Alignment currently works best with English audiobooks. Other languages can be processed, but results may vary."
    >
      {LECTERN_CLOUD_COMING_SOON_FEATURES.map(({ description, ...row }) => (
        <ListRow
          key={row.title}
          {...row}
          iconClassName="text-primary"
          subtitle={description}
          allowMultilineSubtitle
          className="py-3"
        />
      ))}
    </ListSection>
    <ListSection footer="We'll announce availability in the app when Lectern Cloud opens up, no setup needed until then.">
      <Text variant="muted" className="px-5 py-4 text-sm">
        Lectern Cloud is being finished and tested. Everything else in the app, your servers, downloads, and
        reading progress, works fully on-device today.
      </Text>
    </ListSection>
  </SettingsScreen>
)
