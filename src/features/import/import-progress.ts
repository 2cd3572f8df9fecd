import { onDeviceEvent } from '#app/platform/bridge/device.ts'
import { sharedValue } from '#app/ui/hooks/shared-value.ts'

export type ImportStage = 'copy' | 'extract' | 'parse' | 'db'
type ImportProgressSnapshot = { id: string; stage: ImportStage; percent: number; showPill: boolean }

/** The start and end of each stage within the whole. */
const stages: Record<ImportStage, [from: number, to: number]> = {
  copy: [0, 30],
  extract: [30, 85],
  parse: [85, 95],
  db: [95, 100],
}

const running = new Map<string, ImportProgressSnapshot>()
const oldest = sharedValue<ImportProgressSnapshot | null>(null)
function publish() {
  const first = running.values().next().value ?? null
  if (first !== oldest.read()) oldest.set(first)
}

/** Returns the import that has been running longest. */
export const getImportProgress = oldest.read
export const subscribeImportProgress = oldest.subscribe

function overallImportPercent(stage: ImportStage, fraction: number): number {
  const [from, to] = stages[stage]
  const done = Number.isFinite(fraction) ? Math.min(Math.max(fraction, 0), 1) : 0
  return Math.floor(from + (to - from) * done)
}

export function startImportProgress(id: string, { showPill }: { showPill: boolean }): void {
  running.set(id, { id, stage: 'copy', percent: 0, showPill })
  publish()
}

/** `fraction` is the completed part of the stage. Progress never decreases. */
export function updateImportProgress(id: string, stage: ImportStage, fraction = 0): void {
  const before = running.get(id)
  if (!before || stages[stage][0] < stages[before.stage][0]) return
  const percent = Math.max(before.percent, overallImportPercent(stage, fraction))
  if (percent === before.percent && stage === before.stage) return
  running.set(id, { ...before, stage, percent })
  publish()
}

export function finishImportProgress(id: string): void {
  if (running.delete(id)) publish()
}

/** Updates the progress while the device unpacks the import's file. */
export async function whileExtracting<T>(importId: string, work: () => Promise<T>): Promise<T> {
  const stop = onDeviceEvent('importProgress', ({ id, written, total }) => {
    if (id !== importId) return
    if (written < total) updateImportProgress(id, 'extract', written / total)
    else updateImportProgress(id, 'parse')
  })
  try {
    return await work()
  } finally {
    stop()
  }
}
