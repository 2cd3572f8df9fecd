import { sharedValue } from '#app/ui/shared-value.ts'

export type ImportStage = 'copy' | 'extract' | 'parse' | 'db'
export type ImportProgress = { id: string; stage: ImportStage; percent: number; showPill: boolean }

/** Where each stage begins and ends within the whole. */
const stages: Record<ImportStage, [from: number, to: number]> = {
  copy: [0, 30],
  extract: [30, 85],
  parse: [85, 95],
  db: [95, 100],
}
const order = Object.keys(stages) as ImportStage[]

const running = new Map<string, ImportProgress>()
const oldest = sharedValue<ImportProgress | null>(null)
const tell = () => oldest.set(running.values().next().value ?? null)

/** The import that has been running longest. */
export const getImportProgress = oldest.read
export const subscribeImportProgress = oldest.subscribe

/** Notes how far an import is; `done` is the part of its stage, from 0 to 1. Never goes back. */
export function noteImportProgress(id: string, stage: ImportStage, done: number, showPill = true): void {
  const [from, to] = stages[stage]
  const before = running.get(id)
  if (before && order.indexOf(stage) < order.indexOf(before.stage)) return
  const percent = Math.round(from + (to - from) * Math.min(Math.max(done, 0), 1))
  running.set(id, { id, stage, percent: Math.max(percent, before?.percent ?? 0), showPill })
  tell()
}
export function importEnded(id: string): void {
  running.delete(id)
  tell()
}
