import type { Breadcrumb } from '@sentry/browser'
import { fnv1a } from '#app/lib/errors/redaction.ts'
import {
  activityFields,
  type ActivitySnapshot,
  type ReproSessionContext,
  type SessionVitals,
  vitalsFields,
} from './session-context.ts'
import { sanitizeTrailData, type TrailData, type TrailKind } from './trail-fields.ts'
import { countTrailUsage } from './usage.ts'

/** The last steps of this run, without titles or ids, so that a crash report shows what led to it. */

const TRAIL_MAX_STEPS = 100
const SCREEN_HISTORY = 10
const COLLAPSE_WINDOW_MS = 5000
const CONTEXT_MIN_GAP_MS = 5000
const CONTEXT_SETTLE_MS = 1500
/** Steps after which the system may end the app without warning. */
const URGENT_SAVE_KINDS = new Set<TrailKind>([
  'open',
  'queue',
  'play',
  'playback.issue',
  'download.request',
  'download.start',
  'download.stage',
  'download.end',
  'memory.warning',
])

/** `at` is the time of its latest repeat, in milliseconds since launch. */
export type TrailStep = { at: number; kind: TrailKind; data: TrailData; count: number }
export type ReproProviders = {
  vitals?: () => SessionVitals
  network?: () => string | null
  activity?: () => ActivitySnapshot
  build?: { version: string; build: string; otaUpdate: string }
}
export type ReproReporter = {
  breadcrumb: (crumb: Breadcrumb) => void
  setContext: (name: string, context: Record<string, unknown>) => void
  setTags: (tags: Record<string, string>) => void
  urgentSave?: () => void
}

type Run = {
  launchedAt: number
  reporter?: ReproReporter
  providers: ReproProviders
  salt: string
  steps: TrailStep[]
  taps: number
  navigations: number
  transitions: number
  /** Unset while in the background. */
  foregroundSince?: number
  foregroundMs: number
  screen?: { route: string; since: number }
  screens: string[]
  flushedAt: number
  flushTimer?: ReturnType<typeof setTimeout>
  sentTags?: string
  dirty: boolean
}
const newRun = (launchedAt: number): Run => ({
  launchedAt,
  providers: {},
  salt: '',
  steps: [],
  taps: 0,
  navigations: 0,
  transitions: 0,
  foregroundSince: launchedAt,
  foregroundMs: 0,
  screens: [],
  flushedAt: -Infinity,
  dirty: false,
})
let run = newRun(Date.now())

export function resetReproTrail(launchedAt = Date.now()): void {
  clearTimeout(run.flushTimer)
  run = newRun(launchedAt)
}

/** An empty salt is replaced by a random one when it is first needed. */
export function setReproSalt(salt: string): void {
  run.salt = salt
}
export function setReproProviders(providers: ReproProviders): void {
  Object.assign(run.providers, providers)
}
export function installReproReporter(reporter: ReproReporter): void {
  run.reporter = reporter
}

/** The only form in which a book's id enters diagnostics: stable on this installation, different on every other. */
export function anonId(id: string | null | undefined): string | null {
  if (!id) return null
  run.salt ||= Math.random().toString(36).slice(2)
  return `b${fnv1a(`${run.salt}:${id.toLowerCase()}`).slice(-6)}`
}

/** A provider or reporter that throws must not break the code being recorded. */
function attempt<Result>(call: () => Result): Result | undefined {
  try {
    return call()
  } catch {
    return undefined
  }
}

function isSameData(a: TrailData, b: TrailData): boolean {
  const keys = Object.keys(a)
  return keys.length === Object.keys(b).length && keys.every((key) => a[key] === b[key])
}

/** Records a step. Fields that aren't on the allow-list are dropped; book ids must come from `anonId`. */
export function trail(kind: TrailKind, givenData?: Record<string, unknown>, now = Date.now()): void {
  const data = sanitizeTrailData(givenData)
  countTrailUsage(kind, data)
  const at = Math.max(0, now - run.launchedAt)
  const last = run.steps.at(-1)
  run.dirty = true
  if (last?.kind === kind && at - last.at < COLLAPSE_WINDOW_MS && isSameData(last.data, data)) {
    last.count++
    last.at = at
  } else {
    if (run.steps.push({ at, kind, data, count: 1 }) > TRAIL_MAX_STEPS) run.steps.shift()
    attempt(() =>
      run.reporter?.breadcrumb({ category: 'repro', type: 'user', level: 'info', message: kind, data }),
    )
    requestContextFlush(now)
  }
  if (URGENT_SAVE_KINDS.has(kind)) attempt(() => run.reporter?.urgentSave?.())
}

const stepLine = ({ at, kind, count, data }: TrailStep) =>
  [
    `+${(at / 1000).toFixed(1)}s ${kind}${count > 1 ? ` x${count}` : ''}`,
    ...Object.entries(data).map(([key, value]) => `${key}=${value}`),
  ].join(' ')
export const trailLines = (): string[] => run.steps.map(stepLine)

export function takeDirtyForSave(): boolean {
  const { dirty } = run
  run.dirty = false
  return dirty
}

export function noteTap(): void {
  run.taps++
}

const seconds = (ms: number) => Math.round(ms / 1000)

export function noteNavigation(route: string, now = Date.now()): void {
  const { screen } = run
  if (screen?.route === route) return
  run.navigations++
  if (screen)
    run.screens = [...run.screens, `${screen.route} ${seconds(now - screen.since)}s`].slice(-SCREEN_HISTORY)
  run.screen = { route, since: now }
  trail('nav', { route }, now)
}

const currentAppState = () => (run.foregroundSince === undefined ? 'background' : 'foreground')
const foregroundMsAt = (now: number) => run.foregroundMs + now - (run.foregroundSince ?? now)

export function noteAppState(state: 'foreground' | 'background', now = Date.now()): void {
  if (state === currentAppState()) return
  run.transitions++
  run.foregroundMs = foregroundMsAt(now)
  run.foregroundSince = state === 'foreground' ? now : undefined
  trail('app', { state }, now)
  if (state === 'background') flushContext(now)
}

/** Fields that are unknown are undefined, and so absent from what is saved or sent. */
export function sessionContext(now = Date.now(), withVitals = true): ReproSessionContext {
  const { providers, screen } = run
  const { build } = providers
  const vitals = withVitals ? attempt(() => providers.vitals?.()) : undefined
  const activity = attempt(() => providers.activity?.())
  return {
    launched_at: new Date(run.launchedAt).toISOString(),
    uptime_s: seconds(now - run.launchedAt),
    foreground_s: seconds(foregroundMsAt(now)),
    app_state: currentAppState(),
    fg_bg_transitions: run.transitions,
    navigations: run.navigations,
    taps: run.taps,
    screen: screen?.route ?? 'launch',
    screen_s: screen ? seconds(now - screen.since) : 0,
    screens: [...run.screens],
    trail_steps: run.steps.length,
    ...(vitals && vitalsFields(vitals)),
    network: attempt(() => providers.network?.()) ?? vitals?.network,
    ...(activity && activityFields(activity, anonId)),
    ...(build && { app_version: build.version, app_build: build.build, ota_update: build.otaUpdate }),
  }
}

export const freshContexts = () => ({ repro_session: sessionContext(), repro_trail: { steps: trailLines() } })

function requestContextFlush(now = Date.now()): void {
  if (!run.reporter || run.flushTimer) return
  const sinceFlush = now - run.flushedAt
  const restOfGap = sinceFlush < 0 ? 0 : CONTEXT_MIN_GAP_MS - sinceFlush
  run.flushTimer = setTimeout(() => flushContext(), Math.max(CONTEXT_SETTLE_MS, restOfGap))
}

export function flushContext(now = Date.now()): void {
  clearTimeout(run.flushTimer)
  run.flushTimer = undefined
  run.flushedAt = now
  const { reporter } = run
  if (!reporter) return
  attempt(() => {
    const session = sessionContext(now, false)
    reporter.setContext('repro_session', session)
    reporter.setContext('repro_trail', { steps: trailLines() })
    const { audio = 'idle', voduro = 'none', network, audio_via } = session
    const tags = { audio, voduro, ...(network && { network }), ...(audio_via && { audio_via }) }
    if (JSON.stringify(tags) === run.sentTags) return
    run.sentTags = JSON.stringify(tags)
    reporter.setTags(tags)
  })
}
