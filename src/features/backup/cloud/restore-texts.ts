import { RESTART_AFTER_RESTORE } from '#app/features/backup/restart.ts'
import { countOf } from '#app/lib/text/format.ts'
import { DEVICE, IN_BROWSER } from '#app/platform/system.ts'

export const RESTORE_FLOW_STAGES = [
  { stage: 'sync', label: 'Turning on iCloud sync…' },
  { stage: 'passphrase', label: 'Checking for your passphrase…' },
  { stage: 'looking', label: 'Looking for your newest backup…' },
  { stage: 'downloading', label: 'Downloading from iCloud…' },
  { stage: 'restoring', label: 'Restoring your data…' },
] as const

export type RestoreProgress = {
  stage: (typeof RESTORE_FLOW_STAGES)[number]['stage']
  fraction?: number
  detail?: string
}
export type SyncResult = { status: 'on'; pulled: number } | { status: 'failed' }
export type BundleResult =
  | { status: 'restored'; deferredRowCount: number; skipped: string[] }
  | { status: 'needs-passphrase' | 'cancelled' | 'none' | 'unavailable' | 'no-folder' }
  | { status: 'failed'; message: string }
/** `action` is the label of the button that restarts the app. */
export type RestoreOutcome = { title: string; body: string; ok: boolean; action?: string }

export function describeRestoreOutcome(sync: SyncResult, bundle: BundleResult): RestoreOutcome {
  const syncNote = sync.status === 'on' ? ' iCloud sync is on.' : ''
  const failure = (title: string, body: string) => ({ title, body, ok: false })
  switch (bundle.status) {
    case 'restored': {
      const older = bundle.skipped.length
        ? "Your newest iCloud backup hasn't finished uploading from the device that made it, so the one before it was restored. "
        : ''
      const waiting = bundle.deferredRowCount
        ? ` ${countOf(bundle.deferredRowCount, 'item')} will finish applying once your sources finish syncing.`
        : ''
      return {
        title: 'Restored from iCloud',
        body: `${older}Your backup was restored.${waiting}${syncNote}\n\n${RESTART_AFTER_RESTORE.body}`,
        ok: true,
        action: RESTART_AFTER_RESTORE.button,
      }
    }
    case 'none':
      return sync.status === 'on' && sync.pulled > 0
        ? {
            title: 'Settings restored',
            body: `${countOf(sync.pulled, 'setting')} restored. There's no iCloud backup yet, so your library will fill in as your sources sync.`,
            ok: true,
          }
        : {
            title: 'Nothing to restore yet',
            body: `${IN_BROWSER ? 'The shared folder has no backup yet.' : 'This Apple ID has no Lectern backup in iCloud yet.'} Backups appear there once another ${DEVICE} has "Back Up to iCloud" turned on.${syncNote}`,
            ok: sync.status === 'on',
          }
    case 'needs-passphrase':
      return failure(
        'Passphrase needed',
        'Your newest iCloud backup includes server logins and is encrypted. Restore again and enter the passphrase you set on the device that made it.',
      )
    case 'unavailable':
      return failure(
        IN_BROWSER ? 'Shared folder is away' : 'iCloud Drive is off',
        `${IN_BROWSER ? 'The shared folder can’t be reached. Try again once it is there.' : 'Turn on iCloud Drive for Lectern Voduro in Settings to restore a backup from iCloud.'}${syncNote}`,
      )
    case 'no-folder':
      return failure(
        'No shared folder',
        'On a computer the cloud is a folder that you already sync. Start Lectern Voduro with --cloud and that folder to restore from it.',
      )
    case 'cancelled':
      return failure('Restore cancelled', `Nothing from the backup was restored.${syncNote}`)
    case 'failed':
      return failure("Couldn't restore", bundle.message)
  }
}
