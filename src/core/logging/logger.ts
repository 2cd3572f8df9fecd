import { errorText } from '#app/lib/errors/error-text.ts'
import { redactLogText } from '#app/lib/errors/redaction.ts'
import { twoDigits } from '#app/lib/text/format.ts'
import { pushLogLine } from './log-files.ts'

const levels = { trace: 0, debug: 1, log: 1, info: 2, warn: 3, error: 4 }
export type LogLevel = keyof typeof levels
export type LogRecord = { level: LogLevel; text: string; values: readonly unknown[] }

/** Left out of the console unless something went wrong. */
const mutedOnConsole = '[b74]'

let severity: LogLevel = 'info'
let debugLogging = false
let crashReporter: ((record: LogRecord) => void) | undefined

export const setDebugLoggingEnabled = (on: boolean): void => {
  debugLogging = on
}
/** Whether verbose lines are written. Check this before building them. */
export const diagnosticLogging = (): boolean => debugLogging
/** Sends every log record, with its values, to the crash reporter. */
export const sendLogRecordsTo = (reporter: typeof crashReporter): void => {
  crashReporter = reporter
}

const stamp = (at: Date) =>
  `${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}:${twoDigits(at.getSeconds())}.${String(at.getMilliseconds()).padStart(3, '0')}`

function showOnConsole(level: LogLevel, line: string): void {
  const serious = level === 'warn' || level === 'error'
  if (!serious && line.toLowerCase().includes(mutedOnConsole)) return
  console[level === 'trace' ? 'debug' : level](line)
}

const at =
  (level: LogLevel) =>
  (message: string, ...values: unknown[]): void => {
    if (levels[level] < levels[severity]) return
    const text = redactLogText([message, ...values].map(errorText).join(' '))
    const line = `${stamp(new Date())} | ${level.toUpperCase()} : ${text}`
    if (debugLogging) showOnConsole(level, line)
    pushLogLine(line, level === 'error')
    try {
      crashReporter?.({ level, text, values })
    } catch {
      // A log must never stop the app
    }
  }

/** Writes to the day's log file, and to the console while debug logging is on. Never throws. */
export const logger = {
  trace: at('trace'),
  debug: at('debug'),
  log: at('log'),
  info: at('info'),
  warn: at('warn'),
  error: at('error'),
  getSeverity: (): LogLevel => severity,
  setSeverity: (level: LogLevel): void => void (severity = level),
}
