import type { BookFormat } from '#app/database/schema.ts'
import { formatByteSizeParts } from '#app/lib/text/format.ts'

export const KIND_ORDER = ['listening', 'readaloud', 'podcasts', 'reading', 'serials'] as const
export type DownloadKind = (typeof KIND_ORDER)[number]

/** `icon` is null for a readaloud, which has its own drawing. */
export const DOWNLOAD_KINDS: Record<DownloadKind, { plural: string; color: string; icon: string | null }> = {
  reading: { plural: 'Ebooks', color: '#0A84FF', icon: 'book.fill' },
  listening: { plural: 'Audiobooks', color: '#FF9F0A', icon: 'headphones' },
  readaloud: { plural: 'Readalouds', color: '#BF5AF2', icon: null },
  podcasts: { plural: 'Podcasts', color: '#30D158', icon: 'mic.fill' },
  serials: { plural: 'Serials', color: '#FF375F', icon: 'newspaper.fill' },
}
export const downloadKindPlural = (kind: DownloadKind): string => DOWNLOAD_KINDS[kind].plural

export function kindOfRow(row: { format: BookFormat; isPodcast: boolean; isSerial: boolean }): DownloadKind {
  if (row.isSerial) return 'serials'
  if (row.format === 'audiobook') return row.isPodcast ? 'podcasts' : 'listening'
  return row.format === 'ebook' ? 'reading' : 'readaloud'
}

export function sizeLabel(bytes: number | null | undefined, fallback = '0 MB'): string {
  const parts = formatByteSizeParts(bytes)
  return parts ? `${parts.primary} ${parts.secondary}` : fallback
}

const GB = 2 ** 30
const DOWNLOAD_LIMIT_SIZES_GB = [1, 2, 5, 10, 20, 50, 100, 200]

/** Returns null, which means no limit, and the sizes that the device could hold. */
export function downloadLimitChoices(ceiling: number | null, current: number | null): (number | null)[] {
  const sizes = DOWNLOAD_LIMIT_SIZES_GB.map((size) => size * GB).filter(
    (bytes) => bytes === GB || ceiling === null || bytes <= ceiling,
  )
  return [null, ...[...new Set([...sizes, current ?? GB])].toSorted((a, b) => a - b)]
}

export const formatDownloadLimit = (bytes: number | null): string =>
  bytes === null ? 'Off' : `${Number.isInteger(bytes / GB) ? bytes / GB : (bytes / GB).toFixed(1)} GB`
