import { buildNumber, version } from '#app/platform/build-facts.ts'
import { keyValues } from '#app/platform/storage/key-value.ts'
import { logger } from '#app/core/logging/logger.ts'

/** Small notes on what the app is doing, for the log and for whoever asks why it was slow. */

const marks = new Map<string, number>()
export const perfMark = (name: string): void => void marks.set(name, Date.now())
/** Keeps a recent mark, such as the tap that led here. */
export function perfMarkIfStale(name: string, staleMs = 10_000): void {
  if (Date.now() - (marks.get(name) ?? 0) > staleMs) perfMark(name)
}
export function perfSince(mark: string, step: string, ...data: [Record<string, unknown>?]): void {
  const start = marks.get(mark)
  if (start !== undefined) logger.info(`[perf] ${step} +${Date.now() - start}ms since ${mark}`, ...data)
}
export function perfSinceOnce(mark: string, step: string): void {
  perfSince(mark, step)
  marks.delete(mark)
}

const phases = new Map<string, string>()
/** Long work that is under way. A stall of the script thread is named after it. */
export const enterPhase = (key: string, label = key): void => void phases.set(key, label)
export const leavePhase = (key: string): void => void phases.delete(key)
export const currentPhaseLabel = (): string => [...phases.values()].join(' + ') || 'untracked'

export async function perfTimed<T>(label: string, work: () => Promise<T>): Promise<T> {
  const start = Date.now()
  const key = `${label} ${start}`
  enterPhase(key, label)
  try {
    return await work()
  } finally {
    leavePhase(key)
    logger.info(`[perf] ${label} took ${Date.now() - start}ms`)
  }
}

export type Slice = { label: string; start: number; end: number }
const slicesKept = 32
/** The latest stretches of the script thread whose owner is known, oldest first. */
export const ownSlices: Slice[] = []
export function noteOwnSlice(label: string, start: number, end: number): void {
  if (end <= start) return
  ownSlices.push({ label, start, end })
  if (ownSlices.length > slicesKept) ownSlices.shift()
}

type LaunchCount = { build?: string; count?: number }
let launchNumber: number | null = null
/** Which launch of this build this is, once it's counted. */
export const currentLaunchNumber = (): number | null => launchNumber
/** Begins anew with every build. Null when the count can't be kept. */
export async function countLaunch(): Promise<number | null> {
  if (launchNumber !== null) return launchNumber
  try {
    const build = `${version} (${buildNumber})`
    const stored = JSON.parse((await keyValues.get('perf.launchCount')) ?? '{}') as LaunchCount
    launchNumber = stored.build === build && typeof stored.count === 'number' ? stored.count + 1 : 1
    await keyValues.set('perf.launchCount', JSON.stringify({ build, count: launchNumber }))
  } catch (error) {
    logger.debug('[perf] launch count unavailable', error)
  }
  return launchNumber
}

export type LaunchCensus = {
  launchNumber: number | null
  statements: number
  statementBudget: number
  bookRows: number
  bookRowBudget: number
  /** Who read book rows, most first. */
  bookRowVoduros: [reader: string, count: number][]
}
/** What is known of this launch, for its report. */
export const launch: { migrationsMs?: number; migrationsRun?: number; census?: LaunchCensus } = {}
const wholeFromZero = (n: number) => Math.max(0, Math.round(n))
export function notePerfMigrations(ms: number, count: number): void {
  launch.migrationsMs = wholeFromZero(ms)
  launch.migrationsRun = wholeFromZero(count)
}
export const reportLaunchCensus = (census: LaunchCensus): void => void (launch.census = census)

export const breadcrumbMigration = (step: string, count?: number): void =>
  logger.info(`bc migration:${step}${count === undefined ? '' : ` n=${count}`}`)

const reported = new WeakSet()
/** Marks an error that has had its report, so that whoever catches it next sends no second one. */
export const markReported = (error: unknown): void => {
  if (error instanceof Object) reported.add(error)
}
export const wasReported = (error: unknown): boolean => error instanceof Object && reported.has(error)
