import { sumBy } from 'es-toolkit/math'
import type { ThermalState } from '#app/platform/local-models.ts'

/** One request to the model. */
export type RecapBenchPass = {
  kind: 'passage' | 'merge'
  seconds: number
  refused: boolean
  error?: string
  /** The second try, after the built-in model refused. */
  permissive: boolean
  chars: number
}
export type RecapBenchChapter = {
  /** Counts only summarized chapters, not skipped ones. */
  index: number
  heading: string
  chars: number
  passes: RecapBenchPass[]
  seconds: number
  summary: string
  failed: boolean
  thermalState: ThermalState
  availableMemoryBytes: number
}
export type RecapBenchResult = {
  bookTitle: string
  chapters: RecapBenchChapter[]
  storySoFar: string
  storySoFarSeconds: number
  /** Includes the time for the summary of the story so far. */
  totalSeconds: number
}
type RecapBenchTotals = ReturnType<typeof benchTotals>

const THERMAL_ORDER: readonly ThermalState[] = ['nominal', 'fair', 'serious', 'critical', 'unknown']

export const toMegabytes = (bytes: number): number => Math.round(bytes / 2 ** 20)

export function benchTotals({ chapters, totalSeconds }: RecapBenchResult) {
  const passes = chapters.flatMap((chapter) => chapter.passes)
  const chars = sumBy(chapters, (chapter) => chapter.chars)
  const freeMemory = chapters.map((chapter) => chapter.availableMemoryBytes).filter((bytes) => bytes > 0)
  return {
    chapters: chapters.length,
    passes: passes.length,
    refusals: passes.filter((pass) => pass.refused).length,
    permissiveRescues: passes.filter((pass) => pass.permissive && !pass.refused).length,
    failedChapters: chapters.filter((chapter) => chapter.failed).length,
    secondsPerChapter: chapters.length ? totalSeconds / chapters.length : 0,
    secondsPerThousandChars: chars ? (totalSeconds / chars) * 1000 : 0,
    worstThermal:
      THERMAL_ORDER.findLast((state) => chapters.some((chapter) => chapter.thermalState === state)) ??
      'nominal',
    lowestAvailableMemoryBytes: freeMemory.length ? Math.min(...freeMemory) : 0,
  }
}

export const chapterLogLine = ({ passes, ...chapter }: RecapBenchChapter): string =>
  [
    `[recap-bench] chapter ${chapter.index + 1} "${chapter.heading.slice(0, 40)}": ${chapter.chars} chars`,
    `${passes.length} passes`,
    `${chapter.seconds.toFixed(1)} s`,
    `refused ${passes.filter((pass) => pass.refused).length}`,
    `permissive ${passes.filter((pass) => pass.permissive).length}`,
    chapter.failed ? 'FAILED' : 'ok',
    `free ${toMegabytes(chapter.availableMemoryBytes)} MB`,
    `thermal ${chapter.thermalState}`,
  ].join(', ')

export const totalsLogLine = (totals: RecapBenchTotals, storySoFarSeconds: number): string =>
  [
    `[recap-bench] done: ${totals.chapters} chapters`,
    `${totals.passes} passes`,
    `${totals.secondsPerChapter.toFixed(1)} s per chapter`,
    `${totals.secondsPerThousandChars.toFixed(2)} s per 1k chars`,
    `refusals ${totals.refusals}`,
    `rescued ${totals.permissiveRescues}`,
    `failed ${totals.failedChapters}`,
    `story so far ${storySoFarSeconds.toFixed(1)} s`,
    `worst thermal ${totals.worstThermal}`,
    `lowest free ${toMegabytes(totals.lowestAvailableMemoryBytes)} MB`,
  ].join(', ')
