import { maxBy } from 'es-toolkit/array'
import type { ServerProvider } from '#app/database/schema.ts'
import { PROVIDER_FACTS, PROVIDERS } from '#app/database/servers/provider-facts.ts'
import { countOf } from '#app/lib/text/format.ts'

type SyncError = { message: string; at: number }
type OpdsIndex = { enabled: string; status: string; entriesIndexed: number; lastIndexedAt: string | null }
export type SyncStatusRow = {
  provider: ServerProvider
  label: string
  lastSyncedAt: number | null
  browseOnly: boolean
  syncing: boolean
  syncError?: SyncError
  indexing?: boolean
  indexFailed?: boolean
  indexedCount?: number
}

/** The hosted service has its own row. */
const LISTED_PROVIDERS = PROVIDERS.filter((provider) => provider !== 'lectern_cloud')

const latest = (times: (number | null)[]) => Math.max(0, ...times.map((time) => time || 0)) || null

function opdsStatus(allIndexes: readonly OpdsIndex[]): Partial<SyncStatusRow> {
  const indexes = allIndexes.filter(({ enabled }) => enabled === 'true')
  if (!indexes.length) return { browseOnly: true }
  return {
    indexing: indexes.some(({ status }) => status === 'INDEXING'),
    indexFailed: indexes.some(({ status }) => status === 'ERROR'),
    indexedCount: indexes.reduce((sum, { entriesIndexed }) => sum + entriesIndexed, 0),
    lastSyncedAt: latest(indexes.map(({ lastIndexedAt }) => Date.parse(lastIndexedAt ?? ''))),
  }
}

/** One row for each kind of source that has a server. */
export const syncStatusRows = (
  servers: readonly { uuid: string; provider: ServerProvider; lastSyncedAt: number | null }[],
  syncs: { serversSyncing: readonly string[]; serverSyncErrors: Partial<Record<string, SyncError>> },
  opdsIndexes: readonly OpdsIndex[],
): SyncStatusRow[] =>
  LISTED_PROVIDERS.flatMap((provider) => {
    const own = servers.filter((server) => server.provider === provider)
    if (!own.length) return []
    return {
      provider,
      label: PROVIDER_FACTS[provider].name,
      lastSyncedAt: latest(own.map(({ lastSyncedAt }) => lastSyncedAt)),
      browseOnly: false,
      syncing: own.some(({ uuid }) => syncs.serversSyncing.includes(uuid)),
      syncError: maxBy(
        own.flatMap(({ uuid }) => syncs.serverSyncErrors[uuid] ?? []),
        ({ at }) => at,
      ),
      ...(provider === 'opds_manual' && opdsStatus(opdsIndexes)),
    }
  })

const UNIT_MINUTES = [
  ['year', 525_600],
  ['month', 43_200],
  ['day', 1440],
  ['hour', 60],
  ['minute', 1],
] as const

function timeAgo(time: number, now: number): string {
  const minutes = (now - time) / 60_000
  const unit = UNIT_MINUTES.find(([, length]) => minutes >= length)
  return unit
    ? new Intl.RelativeTimeFormat('en').format(-Math.floor(minutes / unit[1]), unit[0])
    : 'less than a minute ago'
}

export function lastSyncedLabel(row: SyncStatusRow, now: number): string {
  if (row.syncing) return 'Syncing…'
  if (row.indexing) return row.indexedCount ? `Indexing… ${countOf(row.indexedCount, 'book')}` : 'Indexing…'
  if (row.syncError) return `Sync failed ${timeAgo(row.syncError.at, now)}`
  if (row.indexFailed) return 'Indexing failed'
  if (row.browseOnly) return 'Browse only'
  return row.lastSyncedAt ? `Synced ${timeAgo(row.lastSyncedAt, now)}` : 'Not synced yet'
}
