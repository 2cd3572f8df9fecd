import { BOOK_FORMATS } from '#app/database/book-formats.ts'
import type { BookFormat } from '#app/database/schema.ts'

/* Marks a download as removed in the cached query results, so that it disappears from all screens at once. */

type Row = Record<string, unknown>
type Path = readonly (string | number)[]

const isRow = (value: unknown): value is Row =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
/** Books are found near the top of a query result. Deeper records belong to something else. */
const deepest = 4

/** Returns the paths to all records of the book, as itself or as a copy of another one. */
export function findDownloadRowPaths(data: unknown, bookUuid: string, path: Path = []): Path[] {
  const within = (value: unknown, step: string | number) =>
    findDownloadRowPaths(value, bookUuid, [...path, step])
  if (path.length > deepest) return []
  if (Array.isArray(data)) return isRow(data[0]) ? data.flatMap(within) : []
  if (!isRow(data)) return []
  if (!('uuid' in data || 'bookUuid' in data))
    return path.length <= 1 ? Object.entries(data).flatMap(([name, value]) => within(value, name)) : []
  const isIt = data['uuid'] === bookUuid || (data['bookUuid'] === bookUuid && 'ebookDownloadStatus' in data)
  const copies = Array.isArray(data['sources']) ? within(data['sources'], 'sources') : []
  return isIt ? [path, ...copies] : copies
}

export const rowAt = (data: unknown, path: Path): unknown =>
  path.reduce<unknown>(
    (value, step) => (typeof value === 'object' && value !== null ? (value as Row)[step] : undefined),
    data,
  )

/**
 * Marks one format as removed, or all of them. Books, their copies and rows of the downloads list each store the status
 * in their own way.
 */
export function markRowRemoved(row: unknown, format?: BookFormat): void {
  if (!isRow(row)) return
  const isCopy = 'ebookDownloadStatus' in row && !('uuid' in row)
  for (const each of format ? [format] : BOOK_FORMATS) {
    const own = row[each]
    if (!isCopy && isRow(own) && 'downloadStatus' in own) {
      own['downloadStatus'] = 'NONE'
      own['downloadProgress'] = 0
      continue
    }
    const named = isCopy ? `${each}Download` : each
    if (typeof row[`${named}Status`] !== 'string') continue
    row[`${named}Status`] = 'NONE'
    row[`${named}Progress`] = 0
  }
}
