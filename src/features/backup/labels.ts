import { capitalize } from 'es-toolkit/string'
import { countOf, formatSmallSize } from '#app/lib/text/format.ts'
import { formatClockTime, midnightOf, shortDate } from '#app/lib/time/days.ts'
import { CLOUD_DRIVE, IN_BROWSER } from '#app/platform/system.ts'
import type { BackupCategory, BackupManifest } from './archive-format.ts'
import type { BackupEntry } from './backup-folder.ts'

export const CHOOSABLE_BACKUP_CATEGORIES = ['progress', 'settings', 'logins', 'books'] as const
export const RETENTION_OPTIONS = [1, 2, 3, 5, 10]

export const normalizeBackupCategories = (stored: unknown): BackupCategory[] =>
  CHOOSABLE_BACKUP_CATEGORIES.filter((category) => !Array.isArray(stored) || stored.includes(category))
export const categoriesForBackup = (
  categories: readonly BackupCategory[],
  hasPassphrase: boolean,
): BackupCategory[] => categories.filter((category) => hasPassphrase || category !== 'logins')

export const retentionLabel = (count: number): string => countOf(count, 'Backup')

function dayText(ms: number, nowMs: number, words: [today: string, yesterday: string]): string {
  const word = words.find((_, daysBefore) => midnightOf(ms) === midnightOf(nowMs, daysBefore))
  return word ?? shortDate(ms, nowMs)
}

export const formatBackupDate = (ms: number, nowMs: number): string =>
  `${dayText(ms, nowMs, ['Today', 'Yesterday'])}, ${formatClockTime(ms)}`

export function formatBackupStatus(
  newest: BackupEntry | undefined,
  icloudNames: readonly string[],
  nowMs: number,
): string {
  if (!newest) return 'No backups yet.'
  const { name, createdAtMs, sizeBytes } = newest
  const place = `on this ${IN_BROWSER ? 'computer' : 'iPhone'}${icloudNames.includes(name) ? ` and in ${CLOUD_DRIVE}` : ''}`
  return `Last successful backup: ${dayText(createdAtMs, nowMs, ['today', 'yesterday'])} at ${formatClockTime(createdAtMs)}\n${formatSmallSize(sizeBytes)}, ${place}.`
}

export const backupRowDetail = ({ automatic, sizeBytes }: BackupEntry): string =>
  `${automatic ? 'Automatic' : 'Manual'} · ${formatSmallSize(sizeBytes)}`

export const backupContentsLabel = (manifest: BackupManifest | null): string =>
  manifest ? manifest.categories.map(capitalize).join(', ') || 'Empty' : 'Unknown'

const REPLACED: Partial<Record<BackupCategory, string>> = {
  progress: 'reading progress, highlights, bookmarks',
  settings: 'lists, settings',
  logins: 'servers',
  books: 'book details',
}
export function restoreQuestion(manifest: BackupManifest | null): string {
  const things = (manifest?.categories ?? CHOOSABLE_BACKUP_CATEGORIES).flatMap(
    (category) => REPLACED[category]?.split(', ') ?? [],
  )
  const replaced = new Intl.ListFormat('en').format(things) || 'data'
  return `This replaces your ${replaced} with what the backup holds. Books, lists and servers that the backup lacks stay.`
}

const HOLDINGS = [
  ['server', 'server', 'servers'],
  ['serverLibrary', 'library', 'libraries'],
  ['book', 'book', 'books'],
] as const

const backupHoldingsLabel = (manifest: BackupManifest | null): string | null =>
  HOLDINGS.flatMap(([table, one, many]) => {
    const count = manifest?.counts[table]
    return count === undefined ? [] : `${count.toLocaleString('en-US')} ${count === 1 ? one : many}`
  }).join(', ') || null

export const backupPreviewText = (
  { createdAtMs, manifest, sizeBytes }: Pick<BackupEntry, 'createdAtMs' | 'manifest' | 'sizeBytes'>,
  nowMs: number,
): string =>
  [
    `Made ${formatBackupDate(createdAtMs, nowMs)}`,
    manifest?.deviceKind && `On ${manifest.deviceKind}`,
    sizeBytes > 0 && formatSmallSize(sizeBytes),
    backupHoldingsLabel(manifest),
  ]
    .filter(Boolean)
    .join('\n')

export function automaticFooter(schedule: string, mirrored: boolean): string {
  const when =
    schedule === 'off'
      ? 'Back up only when you tap Back Up Now.'
      : `Backs up once a ${schedule === 'weekly' ? 'week' : 'day'} when you open the app.`
  return `${when} ${mirrored ? `Each backup is also saved to ${CLOUD_DRIVE}, where Restore from iCloud finds it.` : 'Backups stay on this device.'}`
}
