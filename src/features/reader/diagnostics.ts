import { FORCE_VODURO_DIAGNOSTICS } from '#app/core/build-flags.ts'
import { logger } from '#app/core/logging/logger.ts'

let enabled = FORCE_VODURO_DIAGNOSTICS

export const setVoduroDiagnosticsEnabled = (on: boolean): void =>
  void (enabled = FORCE_VODURO_DIAGNOSTICS || on)

/** Logs a step of the reader while its diagnostics are switched on. */
export function voduroDiag(event: string, ...detail: [unknown?]): void {
  if (enabled) logger.info(`[RDIAG] ${event}`, ...detail)
}
