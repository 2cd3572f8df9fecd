import { LECTERN_LABS_ENABLED } from '#app/core/build-flags.ts'
import { logger } from '#app/core/logging/logger.ts'
import { createListeners } from '#app/lib/async/listeners.ts'

/** The switch that logs every stall, navigation and slow tap. */

let enabled = false
const listeners = createListeners()

export function setStallCaptureEnabled(requested: boolean): void {
  if (enabled === (LECTERN_LABS_ENABLED && requested)) return
  enabled = !enabled
  listeners.call()
}
export const stallCaptureEnabled = (): boolean => enabled

export const onStallCaptureChange = listeners.add

export const perEventPerfLines = (): boolean => enabled

export const writePerfLine = (text: string, level = 'info'): void =>
  logger[level === 'warn' ? 'warn' : 'info'](text)
