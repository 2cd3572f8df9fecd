/*
 * Reads the script engine's garbage collection counters and turns them into figures for reports
 * and log lines. `readGcStats` takes a snapshot, `gcDelta` compares two of them, and the remaining
 * functions format a snapshot, a change or both. A figure the engine doesn't give stays null all
 * the way through, so that it is shown as unknown or left out and never passes for zero.
 */
import { recordOf } from '#app/lib/json/loose-json.ts'
import { engineStatistics } from '#app/platform/device-facts.ts'

/** Null where the script engine doesn't report it. */
type Figure = number | null
/**
 * In a change, `allocatedBytes` is what was allocated between two snapshots. In a snapshot, the
 * same name is the amount that `formatGcLine` prints as used.
 */
export type GcDelta = Record<
  'collections' | 'youngCollections' | 'oldCollections' | 'gcMs' | 'gcCpuMs' | 'allocatedBytes',
  Figure
>
export type GcStats = GcDelta & Record<'maxGcMs' | 'heapBytes' | 'totalAllocatedBytes', Figure>

function parseGcStats(raw: unknown): GcStats | undefined {
  if (typeof raw !== 'object' || raw === null) return undefined
  // The factor turns seconds into milliseconds: a `gcSeconds` of 0.25 is stored as a `gcMs` of
  // 250.
  const read = (key: string, factor = 1) => {
    const value = recordOf(raw)[key]
    return typeof value === 'number' && Number.isFinite(value) ? value * factor : null
  }
  return {
    collections: read('collections'),
    youngCollections: read('youngCollections'),
    oldCollections: read('oldCollections'),
    gcMs: read('gcSeconds', 1000),
    gcCpuMs: read('gcCpuSeconds', 1000),
    maxGcMs: read('maxGcSeconds', 1000),
    heapBytes: read('heapBytes'),
    allocatedBytes: read('allocatedBytes'),
    totalAllocatedBytes: read('totalAllocatedBytes'),
  }
}

export function readGcStats(): GcStats | undefined {
  try {
    return parseGcStats(engineStatistics())
  } catch {
    // Statistics are optional, so an engine that throws is treated like one that returns no
    // object.
    return undefined
  }
}

/** A counter that went backwards was reset, so its change is unknown. */
export function gcDelta(before: GcStats | undefined, after: GcStats | undefined): GcDelta | undefined {
  if (!before || !after) return undefined
  const change = (key: keyof GcStats) => {
    const [from, to] = [before[key], after[key]]
    // From 120 to 150 gives 30; from 150 to 20 gives null, as does a null on either side.
    return from === null || to === null || to < from ? null : to - from
  }
  // `allocatedBytes` is taken from the running total, because the snapshot's own `allocatedBytes`
  // can fall when memory is freed and wouldn't show how much was allocated.
  return {
    collections: change('collections'),
    youngCollections: change('youngCollections'),
    oldCollections: change('oldCollections'),
    gcMs: change('gcMs'),
    gcCpuMs: change('gcCpuMs'),
    allocatedBytes: change('totalAllocatedBytes'),
  }
}

const inMegabytes = (bytes?: Figure) => (typeof bytes === 'number' ? bytes / 2 ** 20 : null)
/**
 * Zero is printed as '0'; the question mark stands for null and undefined alone.
 */
const whole = (figure?: Figure) => figure?.toFixed(0) ?? '?'
const megabytes = (bytes?: Figure) => inMegabytes(bytes)?.toFixed(1) ?? '?'

export function gcMeasurements(
  stats: GcStats | undefined,
  delta: GcDelta | undefined,
): Record<string, number> {
  // The names with `stall` come from the change and the others from the snapshot, so either
  // argument may be undefined and its figures simply drop out.
  const figures = {
    js_stall_gc_count: delta?.collections,
    js_stall_gc: delta?.gcMs,
    js_stall_alloc_mb: inMegabytes(delta?.allocatedBytes),
    js_heap_mb: inMegabytes(stats?.heapBytes),
    js_heap_used_mb: inMegabytes(stats?.allocatedBytes),
    js_gc_count_total: stats?.collections,
    js_gc_total: stats?.gcMs,
    js_gc_max: stats?.maxGcMs,
  }
  // Drops unknown figures and rounds the rest to one decimal: 12.34 becomes 123.4, then 123, then
  // 12.3.
  return Object.fromEntries(
    Object.entries(figures).flatMap(([name, value]) =>
      typeof value === 'number' ? [[name, Math.round(value * 10) / 10]] : [],
    ),
  )
}

/**
 * Starts with its own separator, so it can be appended to a message as it is; without a change it
 * adds nothing.
 */
export const formatStallGcSuffix = (delta: GcDelta | undefined): string =>
  delta
    ? ` | gc n=${whole(delta.collections)} ${whole(delta.gcMs)}ms alloc=${megabytes(delta.allocatedBytes)}MB`
    : ''

/**
 * Heap, used and max come from the snapshot; the figures after the window's length are changes
 * within it and show '?' when there is no change to compare.
 */
export const formatGcLine = (stats: GcStats, delta: GcDelta | undefined, windowMs: number): string =>
  `[gc] heap=${megabytes(stats.heapBytes)}MB used=${megabytes(stats.allocatedBytes)}MB | ${whole(windowMs / 1000)}s: ` +
  `n=${whole(delta?.collections)} yg=${whole(delta?.youngCollections)} og=${whole(delta?.oldCollections)} ` +
  `gc=${whole(delta?.gcMs)}ms cpu=${whole(delta?.gcCpuMs)}ms alloc=${megabytes(delta?.allocatedBytes)}MB | ` +
  `max=${whole(stats.maxGcMs)}ms`
