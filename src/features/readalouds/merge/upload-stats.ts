import { mean } from 'es-toolkit/math'
import { formatFileSize } from '#app/features/readalouds/upload/file-names.ts'
import { formatHoursMinutes } from '#app/lib/text/format.ts'

const SPEED_WINDOW_MS = 5000
const LATENCY_SAMPLE_LIMIT = 5

export type SpeedSample = { atMs: number; bytesUploaded: number }
export type MergeUploadStats = {
  overallPercent: number
  /** Counts from 1. */
  currentFileIndex: number
  totalFiles: number
  currentFileLabel: string
  bytesUploaded: number
  bytesTotal: number
  speedBps: number | null
  etaSeconds: number | null
  latencyMs: number | null
}

export const pushSpeedSample = (samples: readonly SpeedSample[], sample: SpeedSample): SpeedSample[] => [
  ...samples.filter(({ atMs }) => atMs >= sample.atMs - SPEED_WINDOW_MS),
  sample,
]

export function computeSpeedBps(samples: readonly SpeedSample[]): number | null {
  const [first, last] = [samples[0], samples.at(-1)]
  if (!first || !last || last.atMs <= first.atMs || last.bytesUploaded < first.bytesUploaded) return null
  return ((last.bytesUploaded - first.bytesUploaded) / (last.atMs - first.atMs)) * 1000
}

export const computeEtaSeconds = (speedBps: number | null, remaining: number): number | null =>
  speedBps ? Math.max(0, remaining) / speedBps : null

export const pushLatencySample = (samples: readonly number[], ms: number): number[] =>
  [...samples, ms].slice(-LATENCY_SAMPLE_LIMIT)
export const computeAverageLatencyMs = (samples: readonly number[]): number | null =>
  samples.length ? mean(samples) : null

export const formatSpeed = (bps: number | null): string | null =>
  bps === null ? null : `${formatFileSize(Math.max(1, Math.round(bps)))}/s`

export function formatEta(seconds: number | null): string | null {
  if (seconds === null || !Number.isFinite(seconds)) return null
  const whole = Math.max(0, Math.round(seconds))
  const minutes = Math.floor(whole / 60)
  if (!minutes) return `${whole}s`
  return minutes < 60 ? `${minutes}m ${whole % 60}s` : formatHoursMinutes(whole)
}

export function formatLatency(ms: number | null): string | null {
  if (ms === null || !Number.isFinite(ms)) return null
  return ms < 1000 ? `${Math.round(ms)} ms` : `${(ms / 1000).toFixed(1)} s`
}

export function formatTransferred(sent: number, total: number): string | null {
  const all = formatFileSize(total)
  return all && `${formatFileSize(sent) ?? '0 B'} of ${all}`
}
