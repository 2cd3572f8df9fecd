import { logger } from '#app/core/logging/logger.ts'
import { noteNavigation } from '#app/core/reporting/repro-trail.ts'
import {
  type NavRouteSamples,
  reportNavArrival,
  reportNavReady,
  reportNavWindow,
} from './interaction-reports.ts'
import { safeRouteLabel } from './labels.ts'
import { setCurrentScreen } from './reporter.ts'
import { perEventPerfLines, writePerfLine } from './stall-capture.ts'
import { tapNoteNavigation } from './tap-timing.ts'

/** Times each screen from the tap that asked for it until it is in place, and until it has its data. */

const TAP_LINK_MS = 5000
const WINDOW_MS = 300_000
const MAX_ROUTES = 32
const MAX_SAMPLES = 64

/** Dynamic segments are kept as patterns, such as "[uuid]", so that no key contains an id. */
export const navRouteKey = (segments: readonly string[]): string =>
  segments.filter((segment) => !(segment.startsWith('(') && segment.endsWith(')'))).join('/') || 'index'

const formatNavLine = (route: string, event: 'arrived' | 'ready', ms: number): string =>
  `[nav] ${safeRouteLabel(route)} ${event} ${Math.round(ms)}ms`

type RouteSummary = Record<'count' | 'arriveTotalMs' | 'arriveMaxMs' | 'readyCount' | 'readyMaxMs', number>

function formatNavSummary(summary: ReadonlyMap<string, RouteSummary>, windowMs: number): string {
  const routes = [...summary]
    .toSorted(([, a], [, b]) => b.arriveMaxMs - a.arriveMaxMs)
    .map(([route, { count, arriveTotalMs, arriveMaxMs, readyCount, readyMaxMs }]) => {
      const average = Math.round(arriveTotalMs / Math.max(count, 1))
      const ready = readyCount ? ` ready max=${readyMaxMs}ms` : ''
      return `${route} n=${count} arrive avg=${average}ms max=${arriveMaxMs}ms${ready}`
    })
  return `[nav] summary ${Math.round(windowMs / 1000)}s: ${routes.join('; ')}`
}

const timing: {
  tappedAt?: number
  awaitingReady?: { route: string; tappedAt: number }
  summary: Map<string, RouteSummary>
  samples: Map<string, NavRouteSamples>
  windowStart: number
} = { summary: new Map(), samples: new Map(), windowStart: Date.now() }

function summaryOf(route: string): RouteSummary {
  const summary = timing.summary.get(route) ?? {
    count: 0,
    arriveTotalMs: 0,
    arriveMaxMs: 0,
    readyCount: 0,
    readyMaxMs: 0,
  }
  timing.summary.set(route, summary)
  return summary
}

function keepSample(route: string, list: 'arriveMs' | 'readyMs', ms: number): void {
  if (!timing.samples.has(route) && timing.samples.size < MAX_ROUTES)
    timing.samples.set(route, { route, arriveMs: [], readyMs: [] })
  const samples = timing.samples.get(route)?.[list]
  if (samples && samples.length < MAX_SAMPLES) samples.push(ms)
}

/** A control that navigates was tapped. */
export function navTapped(at = Date.now()): void {
  timing.tappedAt = at
}

export function navArrived(route: string, at = Date.now()): void {
  setCurrentScreen(route)
  noteNavigation(route, at)
  tapNoteNavigation()
  const { tappedAt } = timing
  timing.tappedAt = timing.awaitingReady = undefined
  if (tappedAt === undefined || at - tappedAt > TAP_LINK_MS) return

  const ms = at - tappedAt
  const summary = summaryOf(route)
  summary.count++
  summary.arriveTotalMs += ms
  summary.arriveMaxMs = Math.max(summary.arriveMaxMs, ms)
  keepSample(route, 'arriveMs', ms)
  reportNavArrival(route, tappedAt, at)
  timing.awaitingReady = { route, tappedAt }
  if (perEventPerfLines()) writePerfLine(formatNavLine(route, 'arrived', ms))
  if (at - timing.windowStart >= WINDOW_MS) flushNavSummary(at)
}

/** The screen in front has its data. */
export function navReady(at = Date.now()): void {
  if (!timing.awaitingReady) return
  const { route, tappedAt } = timing.awaitingReady
  timing.awaitingReady = undefined
  const ms = at - tappedAt
  const summary = summaryOf(route)
  summary.readyCount++
  summary.readyMaxMs = Math.max(summary.readyMaxMs, ms)
  keepSample(route, 'readyMs', ms)
  reportNavReady(route, tappedAt, at)
  if (perEventPerfLines()) writePerfLine(formatNavLine(route, 'ready', ms))
}

export function flushNavSummary(at = Date.now()): void {
  const windowMs = at - timing.windowStart
  if (timing.summary.size) logger.info(formatNavSummary(timing.summary, windowMs))
  reportNavWindow([...timing.samples.values()], windowMs, at)
  timing.summary.clear()
  timing.samples.clear()
  timing.windowStart = at
}
