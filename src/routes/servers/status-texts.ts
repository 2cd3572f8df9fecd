import { formatAlignmentStageVerb, toProgressPercent } from '#app/features/library/creation-view.ts'
import type { ServerStatus } from '#app/features/sources/health/health-rules.ts'
import { countOf } from '#app/lib/text/format.ts'
import type { ServerReadaloud } from '#app/routes/book/sections/readaloud-status.ts'

const WARNING = { dot: 'bg-yellow-500', text: 'text-yellow-700 dark:text-yellow-400' }
export const STATUS_LOOKS: Record<ServerStatus, { label: string; dot: string; text: string }> = {
  connected: { label: 'Connected', dot: 'bg-green-500', text: 'text-green-700 dark:text-green-400' },
  degraded: { label: 'Slow', ...WARNING },
  auth_failed: { label: 'Sign in again', ...WARNING },
  no_access: { label: 'No access', ...WARNING },
  unreachable: { label: 'Unreachable', dot: 'bg-red-500', text: 'text-destructive' },
  pending: { label: 'Checking…', dot: 'bg-muted-foreground', text: 'text-muted-foreground' },
}

export function lastSyncedText(syncedAt: number | null, now: number): string | undefined {
  // `now` can be half a minute old
  if (!syncedAt || syncedAt > now + 60_000) return undefined
  const minutes = Math.floor((now - syncedAt) / 60_000)
  const hours = Math.floor(minutes / 60)
  if (minutes < 1) return 'Last synced just now'
  if (hours < 1) return `Last synced ${minutes} min ago`
  return `Last synced ${hours < 24 ? countOf(hours, 'hour') : countOf(Math.floor(hours / 24), 'day')} ago`
}

export function lastCheckedText(checkedAt: string | null, now: number): string {
  if (!checkedAt) return 'never checked'
  const seconds = Math.floor((now - Date.parse(checkedAt)) / 1000)
  if (!(seconds >= 10)) return 'just now'
  if (seconds < 60) return `${seconds}s ago`
  return seconds < 3600 ? `${Math.floor(seconds / 60)} min ago` : `${Math.floor(seconds / 3600)}h ago`
}

/** Returns a text such as "Transcribing 42% (+2) · Queue: 3". */
export function buildServerProcessingSummary(
  books: readonly { readaloud?: ServerReadaloud | null }[] = [],
): string | undefined {
  const readalouds = books.flatMap(({ readaloud }) => readaloud ?? [])
  const [first, ...others] = readalouds.filter(({ status }) => status === 'PROCESSING')
  const waiting = readalouds.filter(({ status }) => status === 'QUEUED' || status === 'CREATED').length
  const more = others.length ? ` (+${others.length})` : ''
  const parts = [
    first &&
      `${formatAlignmentStageVerb(first.currentStage)} ${toProgressPercent(first.stageProgress)}%${more}`,
    waiting && `Queue: ${waiting}`,
  ]
  return parts.filter(Boolean).join(' · ') || undefined
}
