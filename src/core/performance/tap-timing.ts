import { noteDeadTap, reportTapWindow, type TapCounts, type TapRouteCounts } from './interaction-reports.ts'
import { safeRouteLabel } from './labels.ts'
import { currentScreen } from './reporter.ts'
import { stallCaptureEnabled, writePerfLine } from './stall-capture.ts'

/** Times every tap from the lift of the finger to the next drawn frame. */

const SLOW_TAP_MS = 100
const DEAD_TAP_MS = 1000
const REPEAT_TAP_MS = 2000
const REPEAT_TAP_DISTANCE = 24
const TAP_MAX_HOLD_MS = 400
const TAP_MAX_MOVE = 10
const TAP_WINDOW_MS = 300_000
const MAX_ROUTES = 32

/** A touch, or a press or release of the mouse button. `time` is when the device saw it. */
export type TouchPoint = { x: number; y: number; time?: number; touches?: number }

const isWithin = (a: TouchPoint, b: TouchPoint, distance: number) =>
  Math.abs(a.x - b.x) <= distance && Math.abs(a.y - b.y) <= distance

export function isTap(start: TouchPoint, lift: TouchPoint, maxHoldMs: number): boolean {
  const heldMs = start.time && lift.time ? lift.time - start.time : 0
  return (start.touches ?? 1) <= 1 && heldMs <= maxHoldMs && isWithin(start, lift, TAP_MAX_MOVE)
}

function formatTapLine(
  ms: number,
  repeat: boolean,
  route: string,
  slowMs: number,
  deadMs: number,
): string | undefined {
  const kind = ms > deadMs ? 'dead' : ms > slowMs && 'slow'
  const word = [kind, repeat && 'repeat'].filter(Boolean).join('+')
  return word ? `[tap] ${word} ${Math.round(ms)}ms on ${safeRouteLabel(route)}` : undefined
}

const noTaps = (): TapCounts => ({ taps: 0, slow: 0, dead: 0, repeats: 0, maxMs: 0 })
const emptyWindow = (start: number) => ({
  start,
  totals: noTaps(),
  totalMs: 0,
  worstScreen: '',
  routes: new Map<string, TapRouteCounts>(),
})

const timing: {
  window: ReturnType<typeof emptyWindow>
  smallestOffset: number
  start?: TouchPoint
  previous?: { lift: TouchPoint; at: number }
} = { window: emptyWindow(performance.now()), smallestOffset: Infinity }

/** The device's clock and ours may have different origins, so the smallest difference seen counts as no delay. */
function deliveryLag(nativeAt: number | undefined, now: number): number {
  if (!nativeAt) return 0
  timing.smallestOffset = Math.min(timing.smallestOffset, now - nativeAt)
  return now - nativeAt - timing.smallestOffset
}

/** A tap after a navigation is aimed at another screen, so it is no repeat. */
export function tapNoteNavigation(): void {
  timing.previous = undefined
}

export function tapTouchStart(point: TouchPoint): void {
  timing.start = point
}

export function tapTouchEnd(lift: TouchPoint): void {
  const { start, previous } = timing
  timing.start = undefined
  if (!start || !isTap(start, lift, TAP_MAX_HOLD_MS)) return
  const at = performance.now()
  const lag = deliveryLag(lift.time, at)
  const repeat =
    !!previous && at - previous.at <= REPEAT_TAP_MS && isWithin(previous.lift, lift, REPEAT_TAP_DISTANCE)
  timing.previous = { lift, at }
  const screen = currentScreen()
  requestAnimationFrame(() => recordTap(lag + performance.now() - at, repeat, screen))
}

function countTap(counts: TapCounts, ms: number, repeat: boolean): void {
  counts.taps++
  counts.maxMs = Math.max(counts.maxMs, ms)
  if (ms > SLOW_TAP_MS) counts.slow++
  if (ms > DEAD_TAP_MS) counts.dead++
  if (repeat) counts.repeats++
}

export function recordTap(exactMs: number, repeat: boolean, route: string): void {
  const ms = Math.round(exactMs)
  const { window } = timing
  if (ms > window.totals.maxMs) window.worstScreen = route
  window.totalMs += ms
  countTap(window.totals, ms, repeat)
  if (!window.routes.has(route) && window.routes.size < MAX_ROUTES)
    window.routes.set(route, { route, ...noTaps() })
  const routeCounts = window.routes.get(route)
  if (routeCounts) countTap(routeCounts, ms, repeat)

  if (ms > DEAD_TAP_MS) noteDeadTap(ms, route, Date.now(), repeat)
  const line = stallCaptureEnabled() && formatTapLine(ms, repeat, route, SLOW_TAP_MS, DEAD_TAP_MS)
  if (line) writePerfLine(line, ms > DEAD_TAP_MS ? 'warn' : 'info')
  if (performance.now() - window.start >= TAP_WINDOW_MS) flushTapWindow()
}

export function flushTapWindow(now = performance.now()): void {
  const { start, totals, totalMs, worstScreen, routes } = timing.window
  timing.window = emptyWindow(now)
  const meanMs = totals.taps ? Math.round(totalMs / totals.taps) : 0
  reportTapWindow(
    { ...totals, windowMs: now - start, meanMs, worstScreen, routes: [...routes.values()] },
    Date.now(),
  )
}
