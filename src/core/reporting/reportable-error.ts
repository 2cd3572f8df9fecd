import { errorText } from '#app/lib/errors/error-text.ts'
import { reportMessage } from './crash-reports.ts'

type Details = {
  /** Dotted lower-case keys, such as "sync.source". */
  tags?: Record<string, string>
  extra?: Record<string, unknown>
  /** Reports with the same one count as the same fault. */
  fingerprint?: string[]
}

/** A failure worth a crash report. Logged at error level, it becomes the named event. */
export class ReportableError {
  readonly event: string
  readonly error: unknown
  readonly details: Details
  constructor(event: string, error: unknown, details: Details) {
    this.event = event
    this.error = error
    this.details = details
  }
}
/** Event names are in PascalCase: "SourceSyncFailed". */
export const reportableError = (event: string, error: unknown, details: Details = {}): ReportableError =>
  new ReportableError(event, error, details)

/** Sends it as a warning, without a log line. */
export const reportWarning = ({ event, error, details }: ReportableError): void =>
  reportMessage(`${event}: ${error instanceof Error ? error.message : errorText(error)}`, {
    ...details,
    level: 'warning',
  })
