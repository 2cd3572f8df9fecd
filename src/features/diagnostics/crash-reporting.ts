import { crashReportsDsn, IS_QA_BUILD } from '#app/core/build-flags.ts'
import { logger, type LogRecord, sendLogRecordsTo } from '#app/core/logging/logger.ts'
import { getCrashReportsEnabled, setCrashReportsEnabled } from '#app/core/native/device-facts.ts'
import {
  installSentryPerfReporter,
  perfChannel,
  perfPlan,
  stopSentryPerf,
} from '#app/core/performance/reporter.ts'
import { onStallCaptureChange, stallCaptureEnabled } from '#app/core/performance/stall-capture.ts'
import {
  addReportBreadcrumb,
  installCrashClient,
  reportMessage,
  setReportContext,
  setReportTags,
} from '#app/core/reporting/crash-reports.ts'
import { failureText } from '#app/core/reporting/noise.ts'
import { diagnosticsPosture } from '#app/core/reporting/policy.ts'
import { markReported } from '#app/core/reporting/report-helpers.ts'
import { ReportableError } from '#app/core/reporting/reportable-error.ts'
import { flushUsage, installUsageSender } from '#app/core/reporting/usage.ts'
import { onAppState } from '#app/platform/app-state.ts'
import { scriptProfiler } from './script-profiler.ts'
import type { SentryClient } from './sentry-client.ts'

export const buildChannel = () => perfChannel(false, IS_QA_BUILD)

/** Undefined while reporting is off. Calls made while the client loads wait for it, in order. */
let loadingClient: Promise<SentryClient> | undefined

const whenLoaded =
  <Args extends unknown[]>(pick: (client: SentryClient) => (...args: Args) => void) =>
  (...args: Args): void => {
    // An unhandled rejection here would be reported, and fail again
    loadingClient?.then((client) => pick(client)(...args)).catch(() => {})
  }

/** Only milestone lines become breadcrumbs, because any other log line may name a book. */
function reportLogRecord({ level, text, values }: LogRecord): void {
  if (text.startsWith('bc ')) addReportBreadcrumb({ category: 'log', level: 'info', message: text })
  const reportable = level === 'error' && values.find((value) => value instanceof ReportableError)
  if (!reportable) return
  const { event, error, details } = reportable
  markReported(error)
  reportMessage(`${event}: ${failureText(error)}`, { level: 'error', fingerprint: [event], ...details })
}

/** Updates a tag when a switch changes, and adds a breadcrumb. */
function followSwitch(
  tag: string,
  onValue: string,
  isOn: () => boolean,
  describe: (on: boolean) => string,
): () => void {
  let on = isOn()
  const setTag = () => setReportTags({ [tag]: on ? onValue : 'off' })
  setTag()
  return () => {
    if (on === isOn()) return
    on = !on
    setTag()
    addReportBreadcrumb({ category: 'perf.capture', level: 'info', message: describe(on) })
  }
}

function installSentryDiagnostics(): void {
  installSentryPerfReporter(
    {
      span: whenLoaded((client) => client.span),
      breadcrumb: addReportBreadcrumb,
      setTag: (key, value) => setReportTags({ [key]: value }),
      setContext: setReportContext,
    },
    { plan: perfPlan(buildChannel()) },
  )
  setReportTags({ build_channel: buildChannel(), diagnostics_posture: diagnosticsPosture() })
  onStallCaptureChange(
    followSwitch('stall_capture', 'on', stallCaptureEnabled, (on) => `Stall capture ${on ? 'on' : 'off'}`),
  )
  const isRecording = () => scriptProfiler.status().state === 'recording'
  scriptProfiler.subscribe(
    followSwitch(
      'script_profile',
      'recording',
      isRecording,
      (on) => `Script profile ${on ? 'started' : 'stopped'}`,
    ),
  )
}

function installSentryUsage(): void {
  installUsageSender(whenLoaded((client) => client.usage))
  onAppState((state) => {
    if (state === 'background') flushUsage()
  })
}

export const isCrashReportingOn = (): boolean => loadingClient !== undefined

/** Does nothing without a key, or when the user has switched reports off. */
export function startCrashReporting(): void {
  const dsn = crashReportsDsn()
  if (loadingClient || !dsn || !getCrashReportsEnabled()) return
  logger.info('Sentry: initializing')
  loadingClient = import('./sentry-client.ts').then(({ startSentryClient }) => startSentryClient(dsn))
  loadingClient.catch((error: unknown) => logger.warn('Sentry: could not be loaded', error))
  installCrashClient({
    exception: whenLoaded((client) => client.exception),
    message: whenLoaded((client) => client.message),
    breadcrumb: whenLoaded((client) => client.breadcrumb),
    setTags: whenLoaded((client) => client.setTags),
    setContext: whenLoaded((client) => client.setContext),
    setUser: whenLoaded((client) => client.setUser),
  })
  sendLogRecordsTo(reportLogRecord)
  installSentryDiagnostics()
  installSentryUsage()
}

/** Called when the user changes the switch. Off takes effect at once, on at the next launch. */
export function switchCrashReports(on: boolean): void {
  setCrashReportsEnabled(on)
  if (on) return
  whenLoaded((client) => client.close)()
  loadingClient = undefined
  installCrashClient(undefined)
  installUsageSender(undefined)
  stopSentryPerf()
}
