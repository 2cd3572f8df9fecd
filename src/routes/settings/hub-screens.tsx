import { READING_ACCOUNTS_ENABLED } from '#app/core/build-flags.ts'
import { useLastBackupLabel } from '#app/features/backup/screens/use-last-backup-label.ts'
import { useGetLibraryBookCountQuery } from '#app/features/library/index-endpoints.ts'
import { LinkRow, RadioRow, SwitchRow } from '#app/features/settings/rows.tsx'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { HAS_NARRATION, IN_BROWSER } from '#app/platform/system.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { ChoiceMenu } from '#app/ui/menus/choice-menu.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { countLabel, readingGoalLabel } from './labels.ts'

const GOAL_CHOICES = [null, 10, 15, 20, 30, 45, 60, 90, 120].map((value) => ({
  value,
  label: readingGoalLabel(value),
}))
const READALOUD_MODES = [
  { value: 'read', title: 'Open readalouds in: Book' },
  { value: 'listen', title: 'Open readalouds in: Listen' },
] as const

export function BooksListsDownloadsSettings() {
  const { preferences } = useSettings()
  const { data: downloaded } = useGetLibraryBookCountQuery({ download: 'downloaded' })
  return (
    <SettingsScreen>
      <ListSection>
        <LinkRow
          title="Linked Books"
          icon="link"
          value={preferences.autoLinkBooks ? 'Automatic' : 'Manual'}
          href="settings/linked-books"
        />
        <LinkRow
          title="Downloads"
          icon="arrow.down.circle"
          value={downloaded === undefined ? undefined : countLabel(downloaded, 'book')}
          href="settings/downloads"
        />
        <LinkRow title="Lists" icon="list.bullet.rectangle" href="settings/list-management" />
      </ListSection>
    </SettingsScreen>
  )
}

export function SyncNotificationsSettings() {
  const lastBackup = useLastBackupLabel()
  return (
    <SettingsScreen>
      <ListSection>
        <LinkRow title="Notifications" icon="bell" href="settings/notifications" />
        <LinkRow
          title="Sync & Network"
          icon="antenna.radiowaves.left.and.right"
          href="settings/sync-network"
        />
        <LinkRow
          title="Backup & Restore"
          icon="externaldrive"
          value={lastBackup}
          href="settings/server-backup"
        />
        {READING_ACCOUNTS_ENABLED && (
          <LinkRow title="Reading Trackers" icon="chart.bar" href="settings/reading-accounts" />
        )}
      </ListSection>
    </SettingsScreen>
  )
}

export function ReadingListeningSettings() {
  const { preferences, update } = useSettings()
  const { readingGoalMinutes, openDownloadedOnTap, readaloudTapOpensIn } = preferences
  return (
    <SettingsScreen>
      <ListSection
        header="Reading goal"
        footer={`Counts time spent reading or listening, across every book and format. The streak${IN_BROWSER ? ' and the Stats page' : ', the Stats page and the daily goal widget'} follow it.`}
      >
        <ChoiceMenu
          options={GOAL_CHOICES}
          selected={readingGoalMinutes || null}
          onSelect={(value) => update({ name: 'readingGoalMinutes', value })}
        >
          <ListRow title="Daily goal" icon="target" subtitle={readingGoalLabel(readingGoalMinutes)} />
        </ChoiceMenu>
      </ListSection>
      <ListSection>
        <LinkRow title="Reading" icon="textformat.size" href="settings/typography" />
        <LinkRow title="Listening" icon="waveform" href="settings/playback" />
        <LinkRow title="Podcasts" icon="mic.fill" href="settings/podcasts" />
        {HAS_NARRATION && <LinkRow title="Narration" icon="text.bubble" href="settings/narration" />}
      </ListSection>
      <ListSection
        header="Opening books"
        footer={
          openDownloadedOnTap
            ? `${IN_BROWSER ? 'Right-click' : 'Long-press'} a book for details, downloads, and list actions.`
            : undefined
        }
      >
        <SwitchRow
          title="Open downloaded books on tap"
          icon="hand.tap"
          value={openDownloadedOnTap}
          onValueChange={(value) => update({ name: 'openDownloadedOnTap', value })}
        />
        {openDownloadedOnTap &&
          READALOUD_MODES.map(({ value, title }) => (
            <RadioRow
              key={value}
              title={title}
              checked={value === readaloudTapOpensIn}
              onPress={() => void update({ name: 'readaloudTapOpensIn', value })}
            />
          ))}
      </ListSection>
    </SettingsScreen>
  )
}
