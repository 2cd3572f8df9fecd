import { logger } from '#app/core/logging/logger.ts'
import { countLaunch, currentLaunchNumber, reportLaunchCensus } from '#app/core/performance/launch-timing.ts'
import { shortened } from './sql-text.ts'

/**
 * Counts the statements of a launch, so that a build that sends too many is noticed. All statements of the first minute
 * are counted; later only the expensive queries for whole books, in windows of five minutes.
 */
const firstMinuteMs = 60_000
const windowMs = 300_000
const statementBudget = 40
const bookRowBudget = 2
const shapesShown = 30
const readersShown = 12
/** The beginning of every statement of the book query. */
const bookRowStart = 'select "server"."base_url" as "server_base_url"'

type Tally = { n: number; ms: number }
const shapes = new Map<string, Tally>()
const readers = new Map<string, number>()
let window: Tally = { n: 0, ms: 0 }
let censusDone = false

const isBookRow = (sql: string) => sql.trimStart().startsWith(bookRowStart)
const byCount = <T>(entries: Iterable<[string, T]>, count: (entry: T) => number) =>
  [...entries].toSorted(([, a], [, b]) => count(b) - count(a))

/** The caller, which the book query writes into its statements. */
const readerOfStatement = (sql: string): string =>
  /\/\* reader:([A-Za-z]+) \*\//.exec(sql)?.[1] ?? 'unlabeled'
const launchReaders = (): [reader: string, count: number][] =>
  byCount(readers, (n) => n).slice(0, readersShown)

export function recordSqlCensus(sql: string, ms: number): void {
  if (censusDone) {
    if (isBookRow(sql)) window = { n: window.n + 1, ms: window.ms + ms }
    return
  }
  if (isBookRow(sql)) {
    const reader = readerOfStatement(sql)
    readers.set(reader, (readers.get(reader) ?? 0) + 1)
  }
  const shape = shortened(sql, 90)
  const tally = shapes.get(shape)
  if (tally) {
    tally.n++
    tally.ms += ms
  } else shapes.set(shape, { n: 1, ms })
}

function judgeLaunch(statements: number): void {
  const launchNumber = currentLaunchNumber()
  const bookRows = [...shapes].reduce((sum, [shape, { n }]) => sum + (isBookRow(shape) ? n : 0), 0)
  reportLaunchCensus({
    launchNumber,
    statements,
    statementBudget,
    bookRows,
    bookRowBudget,
    bookRowReaders: launchReaders(),
  })
  // A new build's first launch has more to do
  if (launchNumber === null || launchNumber < 2) return
  const failed = statements > statementBudget || bookRows > bookRowBudget
  const line = `[perf] launch ${launchNumber} budget ${failed ? 'FAILED' : 'passed'}: ${statements} statements (budget ${statementBudget}), ${bookRows} book row reads (budget ${bookRowBudget})`
  if (failed) logger.warn(line)
  else logger.info(line)
}

function logSqlCensus(): void {
  if (censusDone) return
  censusDone = true
  const statements = [...shapes.values()].reduce((sum, { n }) => sum + n, 0)
  judgeLaunch(statements)
  const launch = currentLaunchNumber()
  const most = byCount(shapes, ({ n }) => n).slice(0, shapesShown)
  logger.info(
    `[perf] sql census first 60s${launch === null ? '' : ` (launch ${launch})`}: ${statements} statements, ${shapes.size} shapes: ${most.map(([shape, { n, ms }]) => `${n}x ${ms}ms ${shape}`).join(' | ')}`,
  )
  shapes.clear()
  readers.clear()
}

function logBookRowWindow(): void {
  if (window.n) logger.info(`[perf] book row reads, last 5 min: ${window.n} (${Math.round(window.ms)}ms)`)
  window = { n: 0, ms: 0 }
}

export function startSqlCensus(): void {
  void countLaunch()
  setTimeout(() => {
    logSqlCensus()
    setInterval(logBookRowWindow, windowMs)
  }, firstMinuteMs)
}
