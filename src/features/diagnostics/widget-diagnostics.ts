import { logger } from '#app/core/logging/logger.ts'
import { takeWidgetDiagnostics } from '#app/core/native/absent-features.ts'
import { reportMessage } from '#app/core/reporting/crash-reports.ts'
import { recordOf } from '#app/lib/json/loose-json.ts'

/** `first` and `last` are seconds since the epoch, 0 when unknown. */
type WidgetDiagnosticsEntry = { kind: string; detail: string; count: number; first: number; last: number }

const numberOrZero = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0)

const parseWidgetDiagnostics = (raw: unknown): WidgetDiagnosticsEntry[] =>
  (Array.isArray(raw) ? raw : []).map(recordOf).flatMap(({ kind, detail, count, first, last }) =>
    typeof kind === 'string' && kind
      ? {
          kind,
          detail: typeof detail === 'string' ? detail : '',
          count: Math.max(1, numberOrZero(count)),
          first: numberOrZero(first),
          last: numberOrZero(last),
        }
      : [],
  )

function widgetDiagnosticsReport(entries: WidgetDiagnosticsEntry[]) {
  if (!entries.length) return undefined
  const kinds = [...new Set(entries.map(({ kind }) => kind))].toSorted()
  return {
    message: `Widget: ${kinds.join(', ')}`,
    level: kinds.every((kind) => kind === 'cover.missing') ? ('info' as const) : ('warning' as const),
    entries: entries.toSorted((a, b) => a.kind.localeCompare(b.kind) || b.count - a.count),
  }
}

/** Reports the errors that widgets have recorded. Never rejects. */
export async function drainWidgetDiagnostics(): Promise<void> {
  try {
    const report = widgetDiagnosticsReport(parseWidgetDiagnostics(await takeWidgetDiagnostics()))
    if (!report) return
    const times = report.entries.map(({ first }) => first).filter((first) => first > 0)
    const widget = {
      entries: report.entries.map(({ kind, detail, count }) =>
        `${kind} ${detail} x${count}`.replace(/\s+/g, ' '),
      ),
      since: times.length ? new Date(Math.min(...times) * 1000).toISOString() : undefined,
    }
    reportMessage(report.message, { level: report.level, tags: { surface: 'widget' }, contexts: { widget } })
  } catch (error) {
    logger.warn('[widget] diagnostics forward failed', error)
  }
}
