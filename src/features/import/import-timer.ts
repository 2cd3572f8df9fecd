import { attempt } from 'es-toolkit/util'

type ImportStageRecord = { stage: string; startMs: number; ms: number; ok: boolean; bytes?: number }
type Outcome = 'ok' | 'failed'
type ImportTimerSummary = {
  outcome: Outcome
  startMs: number
  endMs: number
  totalMs: number
  bytes: number | null
  stages: ImportStageRecord[]
  attributes: Record<string, string>
}
type Options = {
  now?: () => number
  onStage?: (record: ImportStageRecord) => void
  onFinish?: (summary: ImportTimerSummary) => void
}

/** Measures the stages of one import. A callback that throws never fails the import. */
export function createImportTimer({ now = Date.now, onStage, onFinish }: Options = {}) {
  const startMs = now()
  const stages: ImportStageRecord[] = []
  const attributes: Record<string, string> = {}
  let bytes: number | null = null
  let summary: ImportTimerSummary | undefined

  /** Records a stage that the device measured, or whose start the caller stored. */
  function record(stage: string, start: number, { ok = true, endMs = now() } = {}) {
    const entry = {
      stage,
      startMs: start,
      ms: Math.max(0, endMs - start),
      ok,
      ...(stage === 'copy' && bytes !== null && { bytes }),
    }
    stages.push(entry)
    attempt(() => onStage?.(entry))
  }

  return {
    now,
    record,
    time: async <T>(stage: string, work: () => Promise<T>): Promise<T> => {
      const start = now()
      try {
        const result = await work()
        record(stage, start)
        return result
      } catch (error) {
        record(stage, start, { ok: false })
        throw error
      }
    },
    setBytes(count: number | null | undefined) {
      if (typeof count === 'number' && Number.isFinite(count) && count >= 0) bytes = count
    },
    setAttribute(name: string, value: string) {
      attributes[name] = value
    },
    /** Only the first call has an effect, because an import is reported once. */
    finish(outcome: Outcome): ImportTimerSummary {
      if (summary) return summary
      const endMs = now()
      const totalMs = Math.max(0, endMs - startMs)
      const made = {
        outcome,
        startMs,
        endMs,
        totalMs,
        bytes,
        stages: [...stages],
        attributes: { ...attributes },
      }
      summary = made
      attempt(() => onFinish?.(made))
      return made
    },
  }
}
export type ImportTimer = ReturnType<typeof createImportTimer>

export function importMeasurements({ totalMs, stages, bytes }: ImportTimerSummary): Record<string, number> {
  const measurements: Record<string, number> = { import_total: totalMs }
  for (const { stage, ms } of stages)
    measurements[`import_${stage}`] = (measurements[`import_${stage}`] ?? 0) + ms
  if (bytes !== null) measurements.import_bytes = bytes
  return measurements
}

const sizeBuckets = [
  [10, '<10MB'],
  [100, '10-100MB'],
  [500, '100-500MB'],
  [1024, '500MB-1GB'],
] as const
export const importSizeBucket = (bytes: number | null): string =>
  bytes === null ? 'unknown' : (sizeBuckets.find(([belowMb]) => bytes < belowMb * 2 ** 20)?.[1] ?? '>1GB')
