import { type GcDelta, gcMeasurements, type GcStats, readGcStats } from './gc-stats.ts'
import { safePhaseLabel } from './labels.ts'
import { ReportGate } from './report-gate.ts'
import {
  currentPerfPlan,
  currentScreen,
  hasPerfSink,
  playbackAttributes,
  queueSpan,
  reporterScoped,
  uptimeAttributes,
  withPerfSink,
} from './reporter.ts'
import { stallCaptureEnabled } from './stall-capture.ts'

const STALL_BREADCRUMB_MS = 1000
const STALL_BREADCRUMB_GAP_MS = 30_000

export type StallWindowSummary = {
  windowMs: number
  count: number
  totalMs: number
  maxMs: number
  worstPhase: string
}

const longStalls = reporterScoped(() => ({
  inWindow: 0,
  events: new ReportGate(),
  breadcrumbs: new ReportGate(),
}))

/** Reports a stall of a second or more, within the limits of the plan. */
export function noteStall(ms: number, label: string, endMs: number, stats?: GcStats, delta?: GcDelta): void {
  if (ms < STALL_BREADCRUMB_MS) return
  const stalls = longStalls()
  const plan = currentPerfPlan()
  const phase = safePhaseLabel(label)
  const screen = currentScreen()
  stalls.inWindow++

  const sinceEvent = stalls.events.pass(
    endMs,
    plan.stallEventGapMs,
    hasPerfSink() ? plan.stallEventsPerLaunch : 0,
  )
  if (sinceEvent)
    queueSpan(
      {
        name: 'js.stall',
        op: 'ui.jank.js.stall',
        startMs: endMs - ms,
        endMs,
        attributes: {
          phase,
          screen,
          ...playbackAttributes(),
          stall_capture: stallCaptureEnabled(),
          ...uptimeAttributes(endMs),
        },
        measurements: {
          js_stall: ms,
          js_stall_skipped_count: sinceEvent - 1,
          ...gcMeasurements(stats ?? readGcStats(), delta),
        },
      },
      1,
    )

  const longStallsSinceLast = stalls.breadcrumbs.pass(endMs, STALL_BREADCRUMB_GAP_MS)
  if (longStallsSinceLast)
    withPerfSink((sink) =>
      sink.breadcrumb({
        category: 'js.stall',
        level: 'warning',
        message: `JS thread blocked ${ms} ms during ${phase}`,
        data: { ms, phase, screen, longStallsSinceLast },
      }),
    )
}

export function reportStallWindow(summary: StallWindowSummary, endMs: number): void {
  const { windowMs, count, totalMs, maxMs } = summary
  const longCount = longStalls().inWindow
  longStalls().inWindow = 0
  if (!count) return
  const worstPhase = safePhaseLabel(summary.worstPhase)
  const screen = currentScreen()
  queueSpan({
    name: 'js.stalls',
    op: 'ui.jank.js',
    startMs: endMs - windowMs,
    endMs,
    attributes: { worst_phase: worstPhase, screen },
    measurements: {
      js_stall_count: count,
      js_stall_long_count: longCount,
      js_stall_total: totalMs,
      js_stall_max: maxMs,
    },
  })
  withPerfSink((sink) =>
    sink.setContext('js_stalls', {
      windowSec: Math.round(windowMs / 1000),
      count,
      totalMs,
      maxMs,
      worstPhase,
      screen,
    }),
  )
}
