import { afterEach, expect, test, vi } from 'vitest'
import { files } from '#app/platform/storage/files.ts'
import {
  appendRawLogLines,
  dailyLogFileName,
  flushLogFile,
  flushLogFileSync,
  LOG_FILE_PREFIX,
  LOGS_DIR,
  parseLogFileDate,
  selectLogFilesOverBudget,
} from './log-files.ts'
import { pruneOldLogs } from './log-pruning.ts'
import { logger, sendLogRecordsTo, setDebugLoggingEnabled } from './logger.ts'

const today = `${LOGS_DIR}/${dailyLogFileName(LOG_FILE_PREFIX, new Date())}`
async function lines() {
  await flushLogFile()
  return (await files.readText(today)).trimEnd().split('\n')
}
afterEach(() => {
  logger.setSeverity('info')
  setDebugLoggingEnabled(false)
  vi.restoreAllMocks()
})

test('records from the level up reach the day’s file, without secrets', async () => {
  logger.debug('too quiet')
  logger.info('[sync] done', { added: 2, token: 's3cret', cause: new Error('slow') })
  logger.setSeverity('error')
  logger.warn('too quiet now')
  appendRawLogLines('as it is')
  flushLogFileSync()
  expect(await lines()).toEqual([
    expect.stringMatching(
      /^\d\d:\d\d:\d\d\.\d{3} \| INFO : \[sync\] done {"added":2,"token":"•••","cause":"Error: slow"}$/,
    ),
    'as it is',
  ])
})

test('the console shows records only while debug logging is on, and a muted tag only when something went wrong', () => {
  const shown = (['info', 'warn'] as const).map((level) => vi.spyOn(console, level).mockReturnValue())
  logger.warn('off')
  setDebugLoggingEnabled(true)
  for (const text of ['plain', '[b74] noise']) {
    logger.info(text)
    logger.warn(text)
  }
  expect(shown.map(({ mock }) => mock.calls.length)).toEqual([1, 2])
})

test('whatever is logged, and whoever listens, the app goes on', () => {
  const ring: Record<string, unknown> = {}
  ring.self = ring
  const heard = vi.fn(() => {
    throw new Error('reporter is down')
  })
  sendLogRecordsTo(heard)
  logger.info('odd', ring, 5n, undefined, { toJSON: () => ring.missing })
  sendLogRecordsTo(undefined)
  expect(heard).toHaveBeenCalledOnce()
})

test.each([
  ['7-3-2026', '2026-03-07'],
  ['2026-3-7', '2026-03-07'],
  ['0-3-2026', undefined],
  ['7-13-2026', undefined],
  ['30-2-2026', undefined],
  ['7-3', undefined],
])('a file of the day %s counts as %s', (day, date) => {
  expect(parseLogFileDate(`${LOG_FILE_PREFIX}${day}.log`)?.toISOString().slice(0, 10)).toBe(date)
  expect(parseLogFileDate(`${LOG_FILE_PREFIX}${day}.txt`)).toBeNull()
})

test('the oldest files beyond the budget go, never the newest', () => {
  const sized = (...sizes: number[]) => [
    { name: 'last-migration-failure.json', size: 1e9 },
    ...sizes.map((size, at) => ({ name: `${LOG_FILE_PREFIX}${at + 1}-3-2026.log`, size })).toReversed(),
  ]
  const days = (names: string[]) => names.map((name) => parseLogFileDate(name)!.getUTCDate())
  expect(days(selectLogFilesOverBudget(sized(5, 10, 20), 32))).toEqual([1])
  expect(days(selectLogFilesOverBudget(sized(2, 10, 20), 32))).toEqual([])
  expect(days(selectLogFilesOverBudget(sized(1, 1, 40), 32))).toEqual([2, 1])
})

test('old files are deleted from the folder', async () => {
  const old = `${LOGS_DIR}/${LOG_FILE_PREFIX}1-1-2020.log`
  const newer = `${LOGS_DIR}/${LOG_FILE_PREFIX}2-1-2020.log`
  await files.makeDirectoryAsync(LOGS_DIR, { intermediates: true })
  await files.writeText(old, 'old')
  await files.writeText(newer, 'x'.repeat(33 << 20))
  await pruneOldLogs()
  expect(await Promise.all([old, newer].map(files.exists))).toEqual([false, false])
  expect((await lines()).at(-1)).toContain('logs: pruned 2 file(s) over the 32MB budget')
})

test('a folder that cannot be written stops nobody', async () => {
  await files.deleteAsync(LOGS_DIR, { idempotent: true })
  await files.writeText(LOGS_DIR, 'a file in its place')
  logger.error('lost')
  await flushLogFile()
  await pruneOldLogs()
  await files.deleteAsync(LOGS_DIR)
  logger.error('found')
  expect(await lines()).toEqual([expect.stringContaining('found')])
})

test('lines written at once survive a first start, when the folder is missing', async () => {
  await flushLogFile()
  await files.deleteAsync(LOGS_DIR, { idempotent: true })
  logger.info('early')
  flushLogFileSync()
  expect(await files.readText(today)).toContain('early')
})
