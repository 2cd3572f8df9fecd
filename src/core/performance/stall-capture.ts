import { LECTERN_LABS_ENABLED } from '#app/core/build-flags.ts'
import { logger } from '#app/core/logging/logger.ts'

/** The switch that logs every stall, navigation and slow tap. */

let enabled = false
const listeners = new Set<() => void>()

export function setStallCaptureEnabled(requested: boolean): void {
  if (enabled === (LECTERN_LABS_ENABLED && requested)) return
  enabled = !enabled
  for (const listener of listeners) listener()
}
export const stallCaptureEnabled = (): boolean => enabled

export function onStallCaptureChange(listener: () => void): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}

export const perEventPerfLines = (): boolean => enabled

export const writePerfLine = (text: string, level = 'info'): void =>
  logger[level === 'warn' ? 'warn' : 'info'](text)
