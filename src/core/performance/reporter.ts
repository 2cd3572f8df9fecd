import type { DiagnosticsPolicy } from '#app/core/reporting/policy.ts'
import { type PerfPlayback, safeRouteLabel } from './labels.ts'

/** The one way from performance measurements to the crash-report service. Without a sink, all is dropped. */

export type PerfSpan = {
  name: string
  op: string
  startMs: number
  endMs: number
  attributes: Record<string, string | number | boolean>
  /** Names ending in "_count" have no unit, those in "_bytes" are bytes, all others milliseconds. */
  measurements: Record<string, number>
}
export type PerfBreadcrumb = {
  category: string
  level: 'info' | 'warning'
  message: string
  data: Record<string, string | number>
}
export type PerfSink = {
  span: (span: PerfSpan) => void
  breadcrumb: (crumb: PerfBreadcrumb) => void
  setTag: (key: string, value: string) => void
  setContext: (name: string, context: Record<string, unknown>) => void
}

const DEFAULT_TRACE_SAMPLE_RATE = 0.1
const SPAN_DEFER_MS = 2000
const MAX_PENDING_SPANS = 20
const APP_SAMPLED_ATTRIBUTE = 'app_sampled'

export type PerfChannel = 'development' | 'qa' | 'production'
export const perfChannel = (isDevelopment: boolean, isQa: boolean): PerfChannel =>
  isDevelopment ? 'development' : isQa ? 'qa' : 'production'

const productionPlan = {
  sampleRate: DEFAULT_TRACE_SAMPLE_RATE,
  stallEventGapMs: 30_000,
  stallEventsPerLaunch: 20,
  deadTapEventGapMs: 10_000,
  deadTapEventsPerLaunch: 20,
}
export type PerfPlan = typeof productionPlan
const testingPlan: PerfPlan = {
  sampleRate: 1,
  stallEventGapMs: 5000,
  stallEventsPerLaunch: 200,
  deadTapEventGapMs: 2000,
  deadTapEventsPerLaunch: 200,
}
export const perfPlan = (channel: PerfChannel): PerfPlan =>
  channel === 'production' ? productionPlan : testingPlan

export const libraryContextAllowed = (
  policy: Pick<DiagnosticsPolicy, 'libraryScaleTags'>,
  channel: PerfChannel,
): boolean => policy.libraryScaleTags || channel !== 'production'

type ReporterState = {
  sink?: PerfSink
  plan: PerfPlan
  sampleRate: number
  random: () => number
  defer: (handOff: () => void) => void
  pending: PerfSpan[]
  handOffScheduled: boolean
  screen: string
  playback?: () => PerfPlayback
  loadedAt: number
  foregroundAt: number
}
const initialState = (): ReporterState => ({
  plan: productionPlan,
  sampleRate: productionPlan.sampleRate,
  random: Math.random,
  defer: (handOff) => setTimeout(handOff, SPAN_DEFER_MS),
  pending: [],
  handOffScheduled: false,
  screen: 'launch',
  loadedAt: Date.now(),
  foregroundAt: Date.now(),
})
let state = initialState()

/** Gives a kind of report its own state, which `resetSentryPerf` resets along with the reporter's. */
export function reporterScoped<State extends object>(create: () => State): () => State {
  const states = new WeakMap<ReporterState, State>()
  return () => {
    const own = states.get(state) ?? create()
    states.set(state, own)
    return own
  }
}

type InstallOptions = Partial<Pick<ReporterState, 'plan' | 'sampleRate' | 'random' | 'defer'>> & {
  allowed?: boolean
}

export function installSentryPerfReporter(sink: PerfSink, options: InstallOptions = {}): void {
  state.sink = options.allowed === false ? undefined : sink
  state.plan = options.plan ?? productionPlan
  state.sampleRate = options.sampleRate ?? state.plan.sampleRate
  state.random = options.random ?? Math.random
  state.defer = options.defer ?? state.defer
}

export function stopSentryPerf(): void {
  state.sink = undefined
  state.pending = []
}

export function resetSentryPerf(): void {
  state = initialState()
}

export const hasPerfSink = (): boolean => state.sink !== undefined
export const currentPerfPlan = (): PerfPlan => state.plan

/** Runs only while there is a sink. A sink that throws must not break the code being measured. */
export function withPerfSink(call: (sink: PerfSink) => void): void {
  try {
    if (state.sink) call(state.sink)
  } catch {
    // The report is lost
  }
}

/** Cheap enough for hot paths: the sink is called later. Without a rate, the plan's sample rate applies. */
export function queueSpan(span: PerfSpan, rate = state.sampleRate): void {
  if (!state.sink || (rate < 1 && state.random() >= rate)) return
  span.attributes[APP_SAMPLED_ATTRIBUTE] = true
  if (state.pending.push(span) > MAX_PENDING_SPANS) state.pending.shift()
  if (state.handOffScheduled) return
  state.handOffScheduled = true
  state.defer(handOffSpans)
}

function handOffSpans(): void {
  state.handOffScheduled = false
  for (const span of state.pending.splice(0)) withPerfSink((sink) => sink.span(span))
}

/** Spans from the queue are sampled already, so the client keeps them all. */
export const sampleTrace = (context: { name?: string; attributes?: Record<string, unknown> }): number =>
  context.attributes?.[APP_SAMPLED_ATTRIBUTE] === true || context.name === 'book.open'
    ? 1
    : DEFAULT_TRACE_SAMPLE_RATE

export function setCurrentScreen(route: string): void {
  const screen = safeRouteLabel(route)
  if (screen === state.screen) return
  state.screen = screen
  withPerfSink((sink) => sink.setTag('screen', screen))
}
export const currentScreen = (): string => state.screen

export function setPerfPlaybackProvider(provider: () => PerfPlayback): void {
  state.playback = provider
}

export function playbackAttributes(): { playback: string; playing: boolean } {
  try {
    const now = state.playback?.()
    if (now) return { playback: now.kind, playing: now.playing }
  } catch {
    // Reported as nothing playing
  }
  return { playback: 'none', playing: false }
}

export function perfAppForegrounded(): void {
  state.foregroundAt = Date.now()
}

export function uptimeAttributes(at: number): { since_launch_s: number; since_foreground_s: number } {
  const secondsSince = (start: number) => Math.max(0, Math.round((at - start) / 1000))
  return {
    since_launch_s: secondsSince(state.loadedAt),
    since_foreground_s: secondsSince(state.foregroundAt),
  }
}
