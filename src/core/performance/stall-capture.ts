import { LECTERN_LABS_ENABLED } from '#app/core/build-flags.ts'
import { logger } from '#app/core/logging/logger.ts'

/** The switch that logs every stall, navigation and slow tap. */

let enabled = false
const listeners = new Set<() => void>()

export function setStallCaptureEnabled(requested: boolean, labs = LECTERN_LABS_ENABLED): void {
  if (enabled === (labs && requested)) return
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

export const perEventPerfLines = (force = false): boolean => force || enabled

type PerfLineWriter = (level: string, text: string) => void
const writeToLog: PerfLineWriter = (level, text) => logger[level === 'warn' ? 'warn' : 'info'](text)
let writer = writeToLog

export const writePerfLine = (text: string, level = 'info'): void => writer(level, text)
