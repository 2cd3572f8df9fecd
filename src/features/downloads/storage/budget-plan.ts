import { sumBy } from 'es-toolkit/math'
import {
  type BudgetRow,
  type DownloadTarget,
  isRemovable,
  targetKey,
} from '#app/database/storage/download-budget.ts'

/** One book of an auto-download list. */
export type RankedEntry = { entryUuid: string; targets: readonly DownloadTarget[] }
type StorageBudgetPlan = {
  download: DownloadTarget[]
  remove: BudgetRow[]
  fixedBytes: number
  autoBytes: number
}

/**
 * Divides the space that the manual downloads leave: first among the books of lists, in their order and each complete
 * or not at all, then among the other automatic downloads, newest first. An unknown size counts as 0.
 */
export function planStorageBudget({
  limitBytes,
  ranked,
  rows,
  protectedBooks,
  sizeOf,
}: {
  limitBytes: number
  ranked: readonly RankedEntry[]
  rows: readonly BudgetRow[]
  protectedBooks: ReadonlySet<string>
  sizeOf: (target: DownloadTarget) => number | null
}): StorageBudgetPlan {
  const rowsByKey = new Map(rows.map((row) => [targetKey(row), row]))
  const bytesOf = (target: DownloadTarget) => rowsByKey.get(targetKey(target))?.bytes ?? sizeOf(target) ?? 0
  const removable = rows.filter((row) => isRemovable(row, protectedBooks))
  const fixed = rows.filter((row) => !isRemovable(row, protectedBooks))
  const fixedBytes = sumBy(fixed, bytesOf)
  const room = Math.max(0, limitBytes - fixedBytes)

  const considered = new Set(fixed.map(targetKey))
  const kept = new Set<string>()
  const download: DownloadTarget[] = []
  let autoBytes = 0
  const newestFirst = removable.toSorted((a, b) => (b.downloadedAt ?? 0) - (a.downloadedAt ?? 0))
  for (const group of [...ranked.map(({ targets }) => targets), ...newestFirst.map((row) => [row])]) {
    const candidates = group.filter((target) => !considered.has(targetKey(target)))
    for (const target of candidates) considered.add(targetKey(target))
    const bytes = sumBy(candidates, bytesOf)
    if (autoBytes + bytes > room) continue
    autoBytes += bytes
    for (const target of candidates) {
      kept.add(targetKey(target))
      if (!rowsByKey.has(targetKey(target))) download.push(target)
    }
  }
  return { download, remove: removable.filter((row) => !kept.has(targetKey(row))), fixedBytes, autoBytes }
}
