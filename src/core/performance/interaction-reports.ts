/*
 * Figures arrive here already measured, are checked against thresholds or gates, and leave as
 * spans through `queueSpan`. Single navigations are reported one by one, while the window
 * functions summarise a period and pick out its worst routes. Dead taps also leave breadcrumbs,
 * and tap windows also set a context on the sink. Routes go through `safeRouteLabel` before they
 * are put into a report. The state kept between calls is the pair of gates that limits dead tap
 * reports.
 */
import { percentile, safeRouteLabel } from './labels.ts'
import { ReportGate } from './report-gate.ts'
import {
  currentPerfPlan,
  currentScreen,
  hasPerfSink,
  type PerfSpan,
  playbackAttributes,
  queueSpan,
  reporterScoped,
  withPerfSink,
} from './reporter.ts'
import { stallCaptureEnabled } from './stall-capture.ts'

/** Turns the measurements of navigations and taps into reports. */

const NAV_SLOW_ARRIVE_MS = 300
const NAV_SLOW_READY_MS = 1000
const NAV_WINDOW_MAX_ROUTES = 3
const DEAD_TAP_BREADCRUMB_GAP_MS = 10_000
const TAP_ROUTE_SLOW_COUNT = 3
const TAP_WINDOW_MAX_ROUTES = 2

/**
 * The reduced label serves as both name and attribute, so the raw route doesn't get into the span.
 */
function routeSpan(
  route: string,
  op: string,
  startMs: number,
  endMs: number,
  measurements: PerfSpan['measurements'],
): PerfSpan {
  const name = safeRouteLabel(route)
  return { name, op, startMs, endMs, attributes: { route: name }, measurements }
}

export function reportNavArrival(route: string, startMs: number, endMs: number): void {
  if (hasPerfSink())
    queueSpan(routeSpan(route, 'nav.arrive', startMs, endMs, { nav_arrive: endMs - startMs }))
}
export function reportNavReady(route: string, startMs: number, endMs: number): void {
  if (hasPerfSink()) queueSpan(routeSpan(route, 'nav.ready', startMs, endMs, { nav_ready: endMs - startMs }))
}

export type NavRouteSamples = { route: string; arriveMs: number[]; readyMs: number[] }

/**
 * The leading 0 makes an empty list give 0; `Math.max()` without arguments would give -Infinity.
 */
const longest = (samples: number[]) => Math.max(0, ...samples)
const slowest = ({ arriveMs, readyMs }: NavRouteSamples) => longest([...arriveMs, ...readyMs])
const distribution = (name: string, samples: number[]) => ({
  [`${name}_p50`]: percentile(samples, 0.5),
  [`${name}_p95`]: percentile(samples, 0.95),
  [`${name}_max`]: longest(samples),
})

export function reportNavWindow(routes: readonly NavRouteSamples[], windowMs: number, endMs: number): void {
  // A route qualifies by either measure, and the limits themselves still pass: 300 ms to arrive is
  // fine, 301 is slow. An empty list counts as 0 and can't qualify a route.
  const slow = routes
    .filter(
      ({ arriveMs, readyMs }) =>
        longest(arriveMs) > NAV_SLOW_ARRIVE_MS || longest(readyMs) > NAV_SLOW_READY_MS,
    )
    .toSorted((a, b) => slowest(b) - slowest(a))
  // Ordered by the longest sample of either kind, so a route with an arrival of 400 ms and a ready
  // time of 2000 ms ranks by 2000.
  for (const { route, arriveMs, readyMs } of slow.slice(0, NAV_WINDOW_MAX_ROUTES)) {
    // Without ready samples the `nav_ready` distribution is left out, because its zeros would look
    // like instant readiness; `nav_ready_count` still says 0.
    const measurements = {
      nav_count: arriveMs.length,
      ...distribution('nav_arrive', arriveMs),
      nav_ready_count: readyMs.length,
      ...(readyMs.length > 0 && distribution('nav_ready', readyMs)),
    }
    queueSpan(routeSpan(route, 'nav.window', endMs - windowMs, endMs, measurements), 1)
  }
}

/**
 * Two gates, since events and breadcrumbs have different limits: a tap held back by one can still
 * pass the other.
 */
const deadTaps = reporterScoped(() => ({ events: new ReportGate(), breadcrumbs: new ReportGate() }))

export function noteDeadTap(ms: number, route: string, endMs: number, repeat = false): void {
  if (!hasPerfSink()) return
  const label = safeRouteLabel(route)
  const plan = currentPerfPlan()
  // The result is falsy when the tap is held back. Otherwise it counts the dead taps since the
  // last event, this one included, hence the `- 1` for those skipped: a result of 4 reports 3
  // skipped.
  const sinceEvent = deadTaps().events.pass(endMs, plan.deadTapEventGapMs, plan.deadTapEventsPerLaunch)
  if (sinceEvent)
    queueSpan(
      {
        name: 'tap.dead',
        op: 'ui.tap.dead',
        startMs: endMs - ms,
        endMs,
        attributes: { route: label, repeat, ...playbackAttributes(), stall_capture: stallCaptureEnabled() },
        measurements: { tap_dead: ms, tap_dead_skipped_count: sinceEvent - 1 },
      },
      1,
    )
  // Asked for every dead tap, also when an event was queued, so that this gate's count stays
  // complete.
  const deadTapsSinceLast = deadTaps().breadcrumbs.pass(endMs, DEAD_TAP_BREADCRUMB_GAP_MS)
  if (deadTapsSinceLast)
    withPerfSink((sink) =>
      sink.breadcrumb({
        category: 'ui.tap.dead',
        level: 'warning',
        message: `Tap showed nothing for ${ms} ms on ${label}`,
        data: { ms, screen: label, deadTapsSinceLast },
      }),
    )
}

export type TapCounts = { taps: number; slow: number; dead: number; repeats: number; maxMs: number }
export type TapRouteCounts = TapCounts & { route: string }
export type TapWindow = TapCounts & {
  windowMs: number
  meanMs: number
  worstScreen: string
  routes: TapRouteCounts[]
}

const tapMeasurements = (counts: TapCounts) => ({
  tap_count: counts.taps,
  tap_slow_count: counts.slow,
  tap_dead_count: counts.dead,
  tap_repeat_count: counts.repeats,
  tap_max: counts.maxMs,
})

export function reportTapWindow({ windowMs, routes, ...totals }: TapWindow, endMs: number): void {
  // A window without taps leaves the context of the previous one in place.
  if (!totals.taps || !hasPerfSink()) return
  const worstScreen = safeRouteLabel(totals.worstScreen)
  // Set before the check for trouble below, so the context also describes windows in which nothing
  // was slow.
  withPerfSink((sink) =>
    sink.setContext('taps', { windowSec: Math.round(windowMs / 1000), ...totals, worstScreen }),
  )
  if (!totals.slow && !totals.repeats) return
  const startMs = endMs - windowMs
  queueSpan(
    {
      name: 'taps',
      op: 'ui.tap',
      startMs,
      endMs,
      attributes: { worst_screen: worstScreen, screen: currentScreen() },
      measurements: { ...tapMeasurements(totals), tap_mean: totals.meanMs },
    },
    1,
  )
  // Worst first: dead taps decide, repeats break a tie, then slow taps. A route with 1 dead tap
  // comes before one with 5 repeats. Slow taps alone qualify a route from the third on.
  const troubled = routes
    .filter(({ dead, repeats, slow }) => dead > 0 || repeats > 0 || slow >= TAP_ROUTE_SLOW_COUNT)
    .toSorted((a, b) => b.dead - a.dead || b.repeats - a.repeats || b.slow - a.slow)
  for (const counts of troubled.slice(0, TAP_WINDOW_MAX_ROUTES))
    queueSpan(routeSpan(counts.route, 'ui.tap.route', startMs, endMs, tapMeasurements(counts)), 1)
}
