import type { BookFormat, StorageCategory } from '#host/files/storage-kinds.ts'
import type { measure } from '#host/services/storage.ts'

export const STORAGE_CATEGORIES: readonly { key: StorageCategory; label: string }[] = [
  { key: 'raw', label: 'Downloaded book files' },
  { key: 'extracted', label: 'Extracted playback files' },
  { key: 'covers', label: 'Covers and posters' },
  { key: 'metadata', label: 'Metadata files' },
  { key: 'database', label: 'Database and library metadata' },
  { key: 'other', label: 'Other app data' },
]
/** A category that is left out counts 0. */
export type StorageCategorySizes = Partial<Record<StorageCategory, number>>
type StorageMeasurement = Awaited<ReturnType<typeof measure>>
export type StorageSourceCount = {
  id: string
  name: string
  metadataEntries: number
  ebooks: number
  audiobooks: number
  readalouds: number
  /** The folders under "Books" that hold the source's books. */
  buckets: string[]
}

const storageCategoryTotal = (sizes: StorageCategorySizes) =>
  STORAGE_CATEGORIES.reduce((sum, { key }) => sum + (sizes[key] ?? 0), 0)

/** Counts each byte once: for the only source that uses its folder, or else as shared. */
export function assembleStorageBreakdown(
  measurement: StorageMeasurement,
  counts: readonly StorageSourceCount[],
) {
  const { categories, fileTypes, measuredAt } = measurement
  const shared = { ...categories }
  const hasOneOwner = (bucket: string) =>
    counts.filter(({ buckets }) => buckets.includes(bucket)).length === 1
  const sources = counts.map((count) => {
    const own = count.buckets.filter(hasOneOwner)
    const sizes: StorageCategorySizes = {}
    for (const { key } of STORAGE_CATEGORIES) {
      sizes[key] = own.reduce((sum, bucket) => sum + (measurement.buckets[bucket]?.[key] ?? 0), 0)
      shared[key] = (shared[key] ?? 0) - sizes[key]
    }
    const bytesOf = (format: BookFormat) =>
      own.reduce((sum, bucket) => sum + (measurement.formats[bucket]?.[format] ?? 0), 0)
    const formatBytes = {
      ebook: bytesOf('ebook'),
      audiobook: bytesOf('audiobook'),
      readaloud: bytesOf('readaloud'),
    }
    return { ...count, sizes, formatBytes, totalBytes: storageCategoryTotal(sizes) }
  })
  if (Object.values(shared).some((bytes) => bytes < 0))
    throw new Error('Storage measurement categories do not reconcile')
  return {
    categories,
    totalBytes: storageCategoryTotal(categories),
    shared,
    sharedBytes: storageCategoryTotal(shared),
    sources,
    fileTypes,
    incomplete: measurement.unreadableFiles > 0,
    measuredAt,
  }
}
export type StorageBreakdown = ReturnType<typeof assembleStorageBreakdown>
