import { sql } from 'kysely'
import { pathSizeBytes } from '#app/core/files/file-operations.ts'
import { db } from '#app/database/handles.ts'
import { getServerDisplayName } from '#app/database/servers/provider-facts.ts'
import { getServers } from '#app/database/servers/servers.ts'
import { files } from '#app/platform/storage/files.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'
import { storage } from '#app/platform/storage/storage.ts'
import { assembleStorageBreakdown, type StorageSourceCount } from './breakdown.ts'

/* Storage measurements for display. The download limit never uses them: it measures anew. */

const REUSE_MS = 30_000

/** Caches the measurement of the latest key while it runs and for half a minute after. A failure isn't cached. */
function createStorageDisplayCache<Value>(measure: (key: number) => Promise<Value>) {
  let latest: { key: number; value: Promise<Value>; expiresAt: number } | undefined
  return (key: number): Promise<Value> => {
    if (latest?.key === key && Date.now() < latest.expiresAt) return latest.value
    const entry = { key, value: measure(key), expiresAt: Infinity }
    entry.value.then(
      () => (entry.expiresAt = Date.now() + REUSE_MS),
      () => (entry.expiresAt = 0),
    )
    latest = entry
    return entry.value
  }
}

export async function measureStorageFolders() {
  const sizeOf = (folder: string) => pathSizeBytes(`${dataDirectory}${folder}/`)
  const [books, metadata, ttsModels, logs] = await Promise.all([
    sizeOf('Books'),
    storage.databaseBytes(),
    sizeOf('TTSModels'),
    sizeOf('Logs'),
  ])
  return { books, metadata, ttsModels, logs }
}

const measureAppBytes = createStorageDisplayCache(async (downloadBytes) => {
  const { books, metadata, ttsModels, logs } = await measureStorageFolders()
  return Math.max(0, books - downloadBytes) + metadata + ttsModels + logs
})

/** `appBytes` is the app's storage without its downloaded books. */
export type DeviceStorage = { totalBytes: number; freeBytes: number; appBytes: number }
export async function measureDeviceStorage(downloadBytes: number): Promise<DeviceStorage> {
  const [appBytes, totalBytes, freeBytes] = await Promise.all([
    measureAppBytes(downloadBytes),
    files.totalCapacity(),
    files.freeSpace(),
  ])
  return { appBytes, totalBytes: totalBytes ?? 0, freeBytes: freeBytes ?? 0 }
}

async function getStorageSourceCounts(): Promise<StorageSourceCount[]> {
  const downloaded = (table: string) =>
    sql`sum(uuid in (select book_uuid from ${sql.table(table)} where download_status = 'DOWNLOADED'))`
  type Group = Omit<StorageSourceCount, 'name' | 'buckets'> & { buckets: string | null }
  const [servers, { rows }] = await Promise.all([
    getServers(),
    // No folder name contains a slash, so it can separate them
    sql<Group>`select id, sum(books) as metadata_entries, sum(ebooks) as ebooks, sum(audiobooks) as audiobooks,
        sum(readalouds) as readalouds, group_concat(bucket, '/') as buckets
      from (select coalesce(server_uuid, 'local') as id, count(*) as books, ${downloaded('ebook')} as ebooks,
          ${downloaded('audiobook')} as audiobooks, ${downloaded('readaloud')} as readalouds,
          iif(storage_dir like 'Books/%/%', substr(storage_dir, 7, instr(substr(storage_dir, 7), '/') - 1), null) as bucket
        from book group by 1, bucket)
      group by id`.execute(db),
  ])
  const empty = { metadataEntries: 0, ebooks: 0, audiobooks: 0, readalouds: 0, buckets: [] }
  const counts = new Map<string, StorageSourceCount>(
    servers.map((server) => [server.uuid, { id: server.uuid, name: getServerDisplayName(server), ...empty }]),
  )
  for (const row of rows) {
    const name = counts.get(row.id)?.name ?? (row.id === 'local' ? 'On this device' : 'Removed server')
    counts.set(row.id, { ...row, name, buckets: row.buckets?.split('/') ?? [] })
  }
  return [...counts.values()]
}

/** The download total only decides whether the last measurement is still valid. */
export const measureStorageBreakdown = createStorageDisplayCache(async () =>
  assembleStorageBreakdown(...(await Promise.all([storage.measure(), getStorageSourceCounts()]))),
)
