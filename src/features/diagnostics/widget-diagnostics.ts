import { takeWidgetDiagnostics } from '#app/core/native/absent-features.ts'
import { logger } from '#app/core/logging/logger.ts'

type WidgetDiagnosticsEntry = { kind: string; detail: string; count: number; first: number; last: number }

/** What the widgets noted of their own faults reaches the app's log. Never fails. */
export async function drainWidgetDiagnostics(): Promise<void> {
  try {
    const entries: WidgetDiagnosticsEntry[] = await takeWidgetDiagnostics()
    if (!entries.length) return
    const kinds = [...new Set(entries.map(({ kind }) => kind))].toSorted()
    const harmless = kinds.every((kind) => kind === 'cover.missing')
    logger[harmless ? 'info' : 'warn'](`Widget: ${kinds.join(', ')}`, entries)
  } catch (error) {
    logger.warn('[widget] diagnostics forward failed', error)
  }
}
