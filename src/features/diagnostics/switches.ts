import { allowDebugLogging } from '#app/core/build-flags.ts'
import { normalizeLogLevel } from '#app/core/logging/log-level.ts'
import { type LogLevel, logger, setDebugLoggingEnabled } from '#app/core/logging/logger.ts'
import { setStallCaptureEnabled } from '#app/core/performance/stall-capture.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { setVoduroDiagnosticsEnabled } from '#app/features/reader/diagnostics.ts'
import { migrationsComplete } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'

function applyLogLevel(value: string): void {
  const level = normalizeLogLevel(value, allowDebugLogging)
  setDebugLoggingEnabled(level === 'debug')
  if (logger.getSeverity() !== level) logger.setSeverity(level as LogLevel)
}

export function startDiagnosticsSwitchListeners(): void {
  onAction(preferenceEndpoints.endpoints.updateGlobalPreference.matchFulfilled, ({ meta }) => {
    const { name, value } = meta.arg.originalArgs
    if (name === 'logLevel') applyLogLevel(value)
    if (name === 'voduroDiagnostics') setVoduroDiagnosticsEnabled(value)
    if (name === 'stallCapture') setStallCaptureEnabled(value)
  })
  onAction(migrationsComplete, async () => {
    const { logLevel, voduroDiagnostics, stallCapture } = await getPreferences()
    applyLogLevel(logLevel)
    setVoduroDiagnosticsEnabled(voduroDiagnostics)
    setStallCaptureEnabled(stallCapture)
  })
}
