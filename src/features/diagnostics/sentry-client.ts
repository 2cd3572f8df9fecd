import * as Sentry from '@sentry/browser'
import { IS_QA_BUILD } from '#app/core/build-flags.ts'
import { getCrashReportsEnabled, getDeviceModel } from '#app/core/native/device-facts.ts'
import { type PerfSpan, sampleTrace } from '#app/core/performance/reporter.ts'
import type { CrashClient } from '#app/core/reporting/crash-reports.ts'
import { diagnostics } from '#app/core/reporting/policy.ts'
import { scrubBreadcrumb } from '#app/core/reporting/scrub-breadcrumb.ts'
import {
  scrubUsageMetric,
  USAGE_METRIC,
  usageAttributes,
  type UsageCounter,
} from '#app/core/reporting/usage.ts'
import { buildNumber, version } from '#app/platform/build-facts.ts'
import { deviceFetch } from '#app/platform/network.ts'
import {
  applyModelIdentifier,
  createEventFilter,
  deviceModelTags,
  resolveModelIdentifier,
} from './event-filter.ts'

/** Configures Sentry's client. This file is loaded only when there is a key and the user's switch is on. */

export type SentryClient = CrashClient & {
  span: (span: PerfSpan) => void
  usage: (counters: UsageCounter[]) => void
  close: () => void
}

/** The page may connect only to its host, so the device sends the reports. */
const deviceTransport: Sentry.BrowserOptions['transport'] = (options) =>
  Sentry.createTransport(options, async ({ body }) => {
    // Checked at the last moment, so that reports that were queued before the switch went off aren't sent
    if (!getCrashReportsEnabled()) return {}
    const { status, headers } = await deviceFetch(options.url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/x-sentry-envelope' },
      body: typeof body === 'string' ? body : new Uint8Array(body),
    })
    return {
      statusCode: status,
      headers: {
        'x-sentry-rate-limits': headers.get('x-sentry-rate-limits'),
        'retry-after': headers.get('retry-after'),
      },
    }
  })

const unitOf = (name: string) =>
  name.endsWith('_count') ? 'none' : name.endsWith('_bytes') ? 'byte' : 'millisecond'

export function startSentryClient(dsn: string): SentryClient {
  const model = getDeviceModel()
  const identifier = resolveModelIdentifier(model)
  Sentry.init({
    dsn,
    release: version,
    dist: buildNumber,
    environment: IS_QA_BUILD ? 'qa' : 'production',
    transport: deviceTransport,
    // The default ones would record the page's address, the console and the labels of what is clicked
    defaultIntegrations: [Sentry.eventFiltersIntegration(), Sentry.linkedErrorsIntegration()],
    dataCollection: { userInfo: diagnostics.sendPersonalData },
    sendClientReports: false,
    attachStacktrace: true,
    ignoreErrors: [/HTTP Client Error with status code: 5\d\d/],
    maxBreadcrumbs: 200,
    traceLifecycle: 'static',
    tracesSampler: (context) => sampleTrace(context),
    beforeBreadcrumb: scrubBreadcrumb,
    beforeSend: createEventFilter(identifier),
    beforeSendTransaction: (event) => applyModelIdentifier(event, identifier),
    beforeSendMetric: scrubUsageMetric,
  })
  Sentry.setTags(deviceModelTags(model, model))
  return {
    exception(error, extra) {
      Sentry.captureException(error, { extra })
    },
    message(message, { attachment, ...context }) {
      Sentry.withScope((scope) => {
        if (attachment) scope.addAttachment(attachment)
        Sentry.captureMessage(message, context)
      })
    },
    breadcrumb: Sentry.addBreadcrumb,
    setTags: Sentry.setTags,
    setContext: Sentry.setContext,
    setUser: Sentry.setUser,
    span({ name, op, attributes, measurements, startMs, endMs }) {
      const span = Sentry.startInactiveSpan({
        name,
        op,
        attributes,
        startTime: startMs / 1000,
        parentSpan: null,
      })
      for (const [key, value] of Object.entries(measurements))
        Sentry.setMeasurement(key, value, unitOf(key), span)
      span.end(endMs / 1000)
    },
    usage(counters) {
      for (const counter of counters)
        Sentry.metrics.count(USAGE_METRIC, counter.n, { attributes: usageAttributes(counter) })
      void Sentry.flush()
    },
    close() {
      void Sentry.close()
    },
  }
}
