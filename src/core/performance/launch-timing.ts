/*
 * Collects the times of the app's launch and sends them as one span. `noteBoot` sets the starting
 * point, the step functions add measurements as they happen, and `reportLaunchCensus` closes the
 * launch, adding a verdict on the database work if it is given a census. `countLaunch` keeps a
 * stored count for each build, so that a build's first launch can be told from later ones. The
 * launch number lives in a module variable, the rest in state from `reporterScoped`.
 */
import { logger } from '#app/core/logging/logger.ts'
import { buildNumber, version } from '#app/platform/build-facts.ts'
import { keyValues } from '#app/platform/storage/key-value.ts'
import { queueSpan, reporterScoped } from './reporter.ts'

const LAUNCH_MAX_MS = 60_000
const READER_NAMES_MAX_LENGTH = 120
const LAUNCH_COUNT_KEY = 'perf.launchCount'

let launchNumber: number | null = null
/** Which launch of this build this is, once it has been counted. */
export const currentLaunchNumber = (): number | null => launchNumber

/** Starts at 1 with every build. Returns null when the count can't be stored. */
export async function countLaunch(): Promise<number | null> {
  // Once counted, the number stays for the life of the module, so further calls don't raise it.
  if (launchNumber !== null) return launchNumber
  try {
    const build = `${version} (${buildNumber})`
    const stored: { build?: unknown; count?: unknown } = JSON.parse(
      (await keyValues.get(LAUNCH_COUNT_KEY)) ?? '{}',
    )
    // A stored count of 4 for the same version and build number gives 5; another build, or a
    // stored value of the wrong shape, starts again at 1.
    launchNumber = stored.build === build && typeof stored.count === 'number' ? stored.count + 1 : 1
    await keyValues.set(LAUNCH_COUNT_KEY, JSON.stringify({ build, count: launchNumber }))
    return launchNumber
  } catch (error) {
    logger.debug('[perf] launch count unavailable', error)
    return null
  }
}

/**
 * The statements and book rows counted during a launch, each with the budget that `judge` holds it
 * against.
 */
export type LaunchCensus = {
  launchNumber: number | null
  statements: number
  statementBudget: number
  bookRows: number
  bookRowBudget: number
  /** Who read book rows, most first. */
  bookRowReaders: [reader: string, count: number][]
}

const stepMeasurements: Record<string, string> = {
  'boot: app root layout mounts': 'launch_root_layout',
  'boot: migrations complete': 'launch_migrations_done',
  'boot: app ready, splash hides': 'launch_splash_hidden',
  'boot: home first render': 'launch_home_render',
  'boot: home shelf data resolved': 'launch_home_ready',
}

type Launch = { bootAt?: number; measurements: Record<string, number>; decided: boolean }
const launch = reporterScoped<Launch>(() => ({ measurements: {}, decided: false }))

export function noteBoot(at: number): void {
  // The first boot time stays; the span's start and end are both derived from it.
  launch().bootAt ??= at
}

/**
 * `ms` has to be counted from the boot, because the report adds it to `bootAt` to get the end of
 * the launch. The first value of each step is kept.
 */
export function noteLaunchStep(step: string, ms: number): void {
  const name = stepMeasurements[step]
  if (name) launch().measurements[name] ??= ms
}

export function notePerfMigrations(ms: number, count: number): void {
  const { measurements } = launch()
  // Clamped and rounded; unlike the steps, a later call replaces the earlier figures.
  measurements.launch_migrations = Math.max(0, Math.round(ms))
  measurements.launch_migrations_run_count = Math.max(0, Math.round(count))
}

/** The first launch of a build migrates and fills caches, so it is never judged. */
function judge(census: LaunchCensus | undefined) {
  if (!census) return { launch_kind: 'unknown', launch_budget: 'unknown' }
  // A census without a launch number can't tell a first launch from a later one, so its figures
  // are sent without a verdict.
  if (census.launchNumber === null) return { launch_kind: 'unknown', launch_budget: 'not_judged' }
  if (census.launchNumber < 2) return { launch_kind: 'first', launch_budget: 'not_judged' }
  // Going over either budget fails the launch; a count equal to its budget still passes.
  const failed = census.statements > census.statementBudget || census.bookRows > census.bookRowBudget
  return { launch_kind: 'later', launch_budget: failed ? 'failed' : 'passed' }
}

/**
 * Takes the reader list out and keeps the count of its first entry, which is left out when there
 * were no readers.
 */
const censusMeasurements = ({ bookRowReaders: [top], ...census }: LaunchCensus) => ({
  launch_statements_count: census.statements,
  launch_statements_budget_count: census.statementBudget,
  launch_book_rows_count: census.bookRows,
  launch_book_rows_budget_count: census.bookRowBudget,
  ...(top && { launch_top_voduro_rows_count: top[1] }),
})

function readerNames(census: LaunchCensus | undefined): string {
  const names = census?.bookRowReaders.map(([name]) => name) ?? []
  // Drops whole names from the end, where the readers with the fewest rows are, until the text
  // fits. If even the first name is too long, the result is empty and the attribute is left out.
  while (names.join(' ').length > READER_NAMES_MAX_LENGTH) names.pop()
  return names.join(' ')
}

/** Sends the run's one launch report, provided that the launch has come to an end. */
export function reportLaunchCensus(census: LaunchCensus | undefined): void {
  const { bootAt, measurements, decided } = launch()
  // The home shelf's data marks the end of a launch; if it hasn't come, the hiding of the splash
  // screen does.
  const duration = measurements.launch_home_ready ?? measurements.launch_splash_hidden
  // A launch that has no end yet stays undecided, so a later call can still report it.
  if (decided || bootAt === undefined || duration === undefined) return
  // Set before the length check, so an overlong launch is given up for good and not reconsidered
  // by the next call. It also keeps the census from sending a second report after
  // `flushPerfLaunch` has sent one.
  launch().decided = true
  if (duration > LAUNCH_MAX_MS) return
  const verdict = judge(census)
  const readers = readerNames(census)
  queueSpan(
    {
      name: 'app.launch',
      op: 'app.launch.js',
      startMs: bootAt,
      endMs: bootAt + duration,
      attributes: {
        ...verdict,
        ended_on: 'launch_home_ready' in measurements ? 'home' : 'splash',
        ...(readers && { launch_book_row_readers: readers }),
      },
      measurements: { ...measurements, app_launch: duration, ...(census && censusMeasurements(census)) },
    },
    verdict.launch_budget === 'failed' ? 1 : undefined,
  )
}

/** For an app that goes to the background before the census. */
export const flushPerfLaunch = (): void => reportLaunchCensus(undefined)
