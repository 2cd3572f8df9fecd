import { View } from 'react-native'
import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { backUpNow, importFile, promptSetPassphrase, removePassphrase } from '#app/features/backup/actions.ts'
import { describeDeferred } from '#app/features/backup/book-remapping.ts'
import { useRestoreFromICloud } from '#app/features/backup/cloud/restore-state.ts'
import {
  automaticFooter,
  formatBackupStatus,
  RETENTION_OPTIONS,
  retentionLabel,
} from '#app/features/backup/labels.ts'
import { formatBackupProgress } from '#app/features/backup/progress.ts'
import { useCloudFolder } from '#app/features/icloud-sync/cloud-folder.ts'
import { ComingSoonRow, LinkRow, SwitchRow } from '#app/features/settings/rows.tsx'
import { useAdvancedSettings } from '#app/features/settings/tiers.ts'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { showAlert, showConfirmation } from '#app/platform/display/dialogs.ts'
import { DEVICE, HAS_ICLOUD } from '#app/platform/system.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { ChoiceMenu } from '#app/ui/menus/choice-menu.tsx'
import { DropdownMenu } from '#app/ui/menus/dropdown-menu.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { RowValue } from '#app/ui/settings/sections.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { useBackups } from './use-backups.ts'

type Schedule = GlobalPreferences['metadataBackupSchedule']

const FREQUENCIES: { value: Schedule; label: string }[] = [
  { value: 'daily', label: 'Daily' },
  { value: 'weekly', label: 'Weekly' },
]
const RETENTIONS = RETENTION_OPTIONS.map((value) => ({ value, label: retentionLabel(value) }))

const valueWithChevron = (value: string) => ({ trailing: <RowValue>{value}</RowValue>, chevron: true })

const ActionRow = (row: { title: string; disabled: boolean; onPress: () => void }) => (
  <ListRow {...row} titleClassName="text-primary" chevron={false} />
)

const Hero = () => (
  <ListSection>
    <View className="items-center gap-2 p-5">
      <View className="bg-primary size-14 items-center justify-center rounded-2xl">
        <Icon name="arrow.clockwise" size={28} className="text-primary-foreground" />
      </View>
      <Text role="heading" aria-level={2} className="text-xl font-semibold">
        Lectern Backup
      </Text>
      <Text variant="muted" className="text-center text-sm">
        Your progress, lists, settings and logins, ready for a new {DEVICE}.
      </Text>
    </View>
  </ListSection>
)

function AutomaticSection({ hasPassphrase }: { hasPassphrase: boolean }) {
  const { preferences, update } = useSettings()
  const { metadataBackupSchedule: schedule } = preferences
  const { hasFolder, problem } = useCloudFolder()
  const backupToICloud = preferences.backupToICloud && hasFolder
  async function setSchedule(value: Schedule) {
    await update({ name: 'metadataBackupSchedule', value })
    if (value === 'off' || hasPassphrase) return
    const confirmed = await showConfirmation(
      'Include Server Logins?',
      'Set a passphrase so automatic backups can include them.',
      'Set Passphrase',
      { cancel: 'Not Now' },
    )
    if (confirmed) await promptSetPassphrase()
  }
  return (
    <ListSection footer={automaticFooter(schedule, backupToICloud && !problem)}>
      <SwitchRow
        title="Back Up Automatically"
        value={schedule !== 'off'}
        onValueChange={(on) => void setSchedule(on ? 'daily' : 'off')}
      />
      {schedule !== 'off' && (
        <ChoiceMenu options={FREQUENCIES} selected={schedule} onSelect={setSchedule}>
          <ListRow title="Frequency" {...valueWithChevron(schedule === 'weekly' ? 'Weekly' : 'Daily')} />
        </ChoiceMenu>
      )}
      {HAS_ICLOUD ? (
        <SwitchRow
          title="Back Up to iCloud"
          subtitle={problem ?? undefined}
          value={backupToICloud}
          onValueChange={(value) =>
            hasFolder
              ? update({ name: 'backupToICloud', value })
              : showAlert('No shared folder', problem ?? undefined).then(() => false)
          }
        />
      ) : (
        <ComingSoonRow title="Copy to Cloud" icon="icloud.and.arrow.up" />
      )}
    </ListSection>
  )
}

async function confirmRemovePassphrase() {
  if (
    await showConfirmation(
      'Remove Passphrase?',
      'Automatic backups stop including server logins.',
      'Remove',
      { destructive: true },
    )
  )
    await removePassphrase()
}

const SavedPassphraseRow = () => (
  <DropdownMenu.Root>
    <DropdownMenu.Trigger>
      <ListRow title="Passphrase" {...valueWithChevron('On')} />
    </DropdownMenu.Trigger>
    <DropdownMenu.Content>
      <DropdownMenu.Item onSelect={() => void promptSetPassphrase({ change: true })}>
        <DropdownMenu.ItemTitle>Change Passphrase</DropdownMenu.ItemTitle>
      </DropdownMenu.Item>
      <DropdownMenu.Item destructive onSelect={() => void confirmRemovePassphrase()}>
        <DropdownMenu.ItemTitle>Remove Passphrase</DropdownMenu.ItemTitle>
      </DropdownMenu.Item>
    </DropdownMenu.Content>
  </DropdownMenu.Root>
)

export function ServerBackupSettings() {
  const dispatch = useAppDispatch()
  const { device, icloud, hasPassphrase, pendingRowCount, problem, busy, progress, nowMs } = useBackups()
  const { preferences, update } = useSettings()
  const { shows } = useAdvancedSettings()
  const cloud = useRestoreFromICloud()
  const status = progress
    ? formatBackupProgress(progress)
    : [
        problem,
        formatBackupStatus(
          device?.[0],
          icloud.map(({ name }) => name),
          nowMs,
        ),
      ]
        .filter(Boolean)
        .join('\n\n')
  return (
    <SettingsScreen>
      <Hero />
      <AutomaticSection hasPassphrase={hasPassphrase} />
      <ListSection footer={status}>
        <ActionRow
          title={busy ? 'Backing Up…' : 'Back Up Now'}
          disabled={busy || !device}
          onPress={() => void backUpNow()}
        />
      </ListSection>
      <ListSection>
        <LinkRow title="All Backups" value={String(device?.length ?? 0)} href="settings/backups" />
        {shows('backup.retention') && (
          <ChoiceMenu
            options={RETENTIONS}
            selected={preferences.backupRetention}
            onSelect={(value) => update({ name: 'backupRetention', value })}
          >
            <ListRow title="Keep" {...valueWithChevron(retentionLabel(preferences.backupRetention))} />
          </ChoiceMenu>
        )}
        {shows('backup.whatToBackUp') && <LinkRow title="What to Back Up" href="settings/backup-contents" />}
        {hasPassphrase && <SavedPassphraseRow />}
        {!hasPassphrase && shows('backup.passphrase') && (
          <ListRow
            title="Passphrase"
            {...valueWithChevron('Off')}
            onPress={() => void promptSetPassphrase()}
          />
        )}
      </ListSection>
      <ListSection header="Restore" footer={describeDeferred(pendingRowCount) ?? undefined}>
        <ActionRow title="Import Backup File…" disabled={busy} onPress={() => void importFile(dispatch)} />
        {HAS_ICLOUD ? (
          <ActionRow
            title={cloud.running ? 'Restoring from iCloud…' : 'Restore from iCloud'}
            disabled={busy || cloud.running}
            onPress={cloud.restore}
          />
        ) : (
          <ComingSoonRow title="Restore from Cloud" icon="icloud.and.arrow.down" />
        )}
        {shows('backup.prologueImport') && (
          <LinkRow title="Import from Prologue" href="settings/prologue-import" />
        )}
      </ListSection>
    </SettingsScreen>
  )
}
