import {
  installSentryPerfReporter,
  type PerfBreadcrumb,
  type PerfSpan,
  resetSentryPerf,
} from '#app/core/performance/reporter.ts'

/** Starts the performance reporter again, without its usual delay. Returns what it sends. */
export function recordPerfReports(options?: Parameters<typeof installSentryPerfReporter>[1]) {
  const spans: PerfSpan[] = []
  const breadcrumbs: PerfBreadcrumb[] = []
  const contexts: Record<string, unknown> = {}
  resetSentryPerf()
  installSentryPerfReporter(
    {
      span: (span) => spans.push(span),
      breadcrumb: (crumb) => breadcrumbs.push(crumb),
      setTag: () => {},
      setContext: (name, context) => (contexts[name] = context),
    },
    { random: () => 0, defer: (handOff) => handOff(), ...options },
  )
  return { spans, breadcrumbs, contexts }
}
