import {
  installSentryPerfReporter,
  type PerfBreadcrumb,
  type PerfSpan,
  resetSentryPerf,
} from '#app/core/performance/reporter.ts'

/** Starts the perf reporter afresh with a sink that keeps what it is given, without the usual delay. */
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
