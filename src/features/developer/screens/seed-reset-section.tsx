import { invalidateRestoredQueries } from '#app/features/backup/restart.ts'
import { DEV_RESET_KINDS, DEV_RESET_LABELS, type DevResetKind } from '#app/features/developer/reset-plan.ts'
import { runDevReset } from '#app/features/developer/reset.ts'
import { DEV_SEED_FILE_NAME } from '#app/features/developer/seed-file.ts'
import {
  DEV_SEED_LABELS,
  DEV_SEED_PRESETS,
  type DevSeedPreset,
  type DevSeedResult,
  runDevSeed,
} from '#app/features/developer/seed.ts'
import { showConfirmation } from '#app/platform/display/dialogs.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { alertOutcome } from './alert-outcome.ts'

const describeSeed = ({ added, missing, failed }: DevSeedResult): string =>
  [
    `Added: ${added.join(', ') || 'nothing'}`,
    missing.length && `Not available: ${missing.join('; ')}`,
    failed.length && `Failed: ${failed.join(', ')}`,
  ]
    .filter(Boolean)
    .join('\n\n')

async function confirmSeed(dispatch: AppDispatch, preset: DevSeedPreset): Promise<void> {
  const confirmed = await showConfirmation(
    `Seed: ${DEV_SEED_LABELS[preset]}`,
    'Removes every server on this device, then connects this preset. iCloud sync turns off first.',
    'Seed',
  )
  if (!confirmed) return
  alertOutcome({ done: 'Seed done', failed: 'Seed failed' }, async () => {
    const result = await runDevSeed(dispatch, preset)
    invalidateRestoredQueries(dispatch)
    return describeSeed(result)
  })
}

async function confirmReset(dispatch: AppDispatch, kind: DevResetKind): Promise<void> {
  const { title, detail } = DEV_RESET_LABELS[kind]
  const confirmed = await showConfirmation(title, `${detail}\n\niCloud sync turns off first.`, title, {
    destructive: true,
  })
  if (!confirmed) return
  alertOutcome({ done: 'Reset done', failed: 'Reset failed' }, async () => {
    const { serversRemoved } = await runDevReset(dispatch, kind)
    invalidateRestoredQueries(dispatch)
    return `Removed ${serversRemoved} servers.`
  })
}

export function DevSeedResetSection() {
  const dispatch = useAppDispatch()
  return (
    <>
      <ListSection
        header="Seed servers"
        footer={`Real servers (Plex, Kavita, Jellyfin) come from ${DEV_SEED_FILE_NAME} in this app's Documents folder, put there by scripts/dev-seed.sh or the Files app. It is deleted once read. Docker test servers use this build's test logins.`}
      >
        {DEV_SEED_PRESETS.map((preset) => (
          <ListRow
            key={preset}
            title={DEV_SEED_LABELS[preset]}
            onPress={() => void confirmSeed(dispatch, preset)}
          />
        ))}
      </ListSection>
      <ListSection header="Reset" footer="None of these touch iCloud. The two wipes reload the app.">
        {DEV_RESET_KINDS.map((kind) => (
          <ListRow
            key={kind}
            title={DEV_RESET_LABELS[kind].title}
            subtitle={DEV_RESET_LABELS[kind].detail}
            allowMultilineSubtitle
            destructive={kind !== 'servers'}
            onPress={() => void confirmReset(dispatch, kind)}
          />
        ))}
      </ListSection>
    </>
  )
}
