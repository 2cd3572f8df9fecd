import { logger } from '#app/core/logging/logger.ts'
import { appState } from '#app/platform/app-state.ts'
import {
  formatGcLine,
  formatStallGcSuffix,
  type GcDelta,
  gcDelta,
  type GcStats,
  readGcStats,
} from './gc-stats.ts'
import { stallLabel } from './marks.ts'
import { perEventPerfLines, stallCaptureEnabled, writePerfLine } from './stall-capture.ts'
import { noteStall, reportStallWindow, type StallWindowSummary } from './stall-reports.ts'

/** Finds out when the script thread is blocked, by how late a repeating timer fires. */

/** A timer later than this means that the device slept. */
const LONGEST_STALL_MS = 30_000
const SUMMARY_WINDOW_MS = 300_000
const GC_LINE_INTERVAL_MS = 15_000

type StallTallies = Map<string, { count: number; totalMs: number; maxMs: number }>

function recordStall(tallies: StallTallies, label: string, ms: number): void {
  const { count = 0, totalMs = 0, maxMs = 0 } = tallies.get(label) ?? {}
  tallies.set(label, { count: count + 1, totalMs: totalMs + ms, maxMs: Math.max(maxMs, ms) })
}

const worstFirst = (tallies: StallTallies) => [...tallies].toSorted(([, a], [, b]) => b.totalMs - a.totalMs)

function summarizeStallWindow(tallies: StallTallies, windowMs: number): StallWindowSummary {
  const summary = {
    windowMs,
    count: 0,
    totalMs: 0,
    maxMs: 0,
    worstPhase: worstFirst(tallies)[0]?.[0] ?? 'none',
  }
  for (const { count, totalMs, maxMs } of tallies.values()) {
    summary.count += count
    summary.totalMs += totalMs
    summary.maxMs = Math.max(summary.maxMs, maxMs)
  }
  return summary
}

const formatStallSummary = (tallies: StallTallies, windowMs: number): string =>
  `[lag] summary ${Math.round(windowMs / 1000)}s: ${worstFirst(tallies)
    .map(([label, { count, totalMs, maxMs }]) => `${label} n=${count} total=${totalMs}ms max=${maxMs}ms`)
    .join('; ')}`

const formatStallLine = (ms: number, label: string, delta?: GcDelta): string =>
  `[lag] JS thread blocked ~${Math.round(ms)} ms during ${label}${formatStallGcSuffix(delta)}`

const monitor: {
  tallies: StallTallies
  windowStart: number
  timer?: ReturnType<typeof setInterval>
  lastStats?: GcStats
  gcLineBaseline?: { stats: GcStats; at: number }
} = { tallies: new Map(), windowStart: Date.now() }

export function reportStall(
  ms: number,
  label: string,
  endMs: number,
  before?: GcStats,
  after?: GcStats,
): void {
  const delta = gcDelta(before, after)
  recordStall(monitor.tallies, label, ms)
  noteStall(ms, label, endMs, after, delta)
  if (perEventPerfLines()) writePerfLine(formatStallLine(ms, label, delta), 'warn')
}

function logGcWhenDue(stats: GcStats, now: number): void {
  const baseline = (monitor.gcLineBaseline ??= { stats, at: now })
  if (now - baseline.at < GC_LINE_INTERVAL_MS) return
  writePerfLine(formatGcLine(stats, gcDelta(baseline.stats, stats), now - baseline.at))
  monitor.gcLineBaseline = { stats, at: now }
}

/** One step of the probe. The engine's statistics are read only while stall capture is on. */
function gcTick(now: number, lateMs: number, isStall: boolean, label: string, active: boolean): void {
  const stats = stallCaptureEnabled() ? readGcStats() : undefined
  if (isStall) reportStall(lateMs, label, now, monitor.lastStats, stats)
  monitor.lastStats = stats
  if (stats && active) logGcWhenDue(stats, now)
  else monitor.gcLineBaseline = undefined
}

export function flushStallSummary(): void {
  const now = Date.now()
  const { tallies, windowStart } = monitor
  monitor.tallies = new Map()
  monitor.windowStart = now
  if (!tallies.size) return
  logger.info(formatStallSummary(tallies, now - windowStart))
  reportStallWindow(summarizeStallWindow(tallies, now - windowStart), now)
}

export function startEventLoopProbe(intervalMs = 100, thresholdMs = 250): void {
  if (monitor.timer) return
  monitor.windowStart = Date.now()
  let expected = monitor.windowStart + intervalMs
  let wasActive = appState() === 'active'
  monitor.timer = setInterval(() => {
    const now = Date.now()
    const lateMs = now - expected
    const active = appState() === 'active'
    // Browsers slow the timers of a hidden page, so the first firing after it is shown again is always late
    const isStall = active && wasActive && lateMs >= thresholdMs && lateMs < LONGEST_STALL_MS
    gcTick(now, lateMs, isStall, isStall ? stallLabel(expected, now) : '', active)
    if (now - monitor.windowStart >= SUMMARY_WINDOW_MS) flushStallSummary()
    expected = now + intervalMs
    wasActive = active
  }, intervalMs)
}

export function stopEventLoopProbe(): void {
  clearInterval(monitor.timer)
  monitor.timer = undefined
  flushStallSummary()
}
