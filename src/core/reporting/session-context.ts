import { bucketOf } from '#app/core/performance/labels.ts'

/** The parts of the session context that are made from what the device and the store say. */

export type ActivitySnapshot = {
  audio: 'idle' | 'loading' | 'playing' | 'paused'
  audioFormat: string | null
  audioVia: 'stream' | 'downloaded' | null
  audioBook: string | null
  voduro: string | null
  voduroBook: string | null
  downloadsActive: number
  syncing: string[]
}
export type SessionVitals = {
  footprintBytes?: number
  peakFootprintBytes?: number
  freeDiskBytes?: number
  network?: string
}

export type ReproSessionContext = {
  launched_at: string
  uptime_s: number
  foreground_s: number
  app_state: 'foreground' | 'background'
  fg_bg_transitions: number
  navigations: number
  taps: number
  screen: string
  screen_s: number
  screens: string[]
  trail_steps: number
  memory_mb?: number
  memory_peak_mb?: number
  disk_free?: string
  network?: string
  audio?: ActivitySnapshot['audio']
  audio_format?: string
  audio_via?: string
  audio_book?: string
  voduro?: string
  voduro_book?: string
  downloads_active?: number
  sync?: string
  app_version?: string
  app_build?: string
  ota_update?: string
}

function diskBucket(bytes: number | undefined): string | undefined {
  if (bytes === undefined || !(bytes >= 0)) return undefined
  return bucketOf(
    bytes / 1e9,
    [
      [1, '<1GB'],
      [5, '1-5GB'],
      [20, '5-20GB'],
      [50, '20-50GB'],
    ],
    '>50GB',
  )
}

const wholeMegabytes = (bytes: number | undefined): number | undefined =>
  bytes !== undefined && Number.isFinite(bytes) && bytes > 0 ? Math.round(bytes / 2 ** 20) : undefined

export const vitalsFields = (vitals: SessionVitals): Partial<ReproSessionContext> => ({
  memory_mb: wholeMegabytes(vitals.footprintBytes),
  memory_peak_mb: wholeMegabytes(vitals.peakFootprintBytes),
  disk_free: diskBucket(vitals.freeDiskBytes),
})

export const activityFields = (
  activity: ActivitySnapshot,
  anonymize: (id: string | null) => string | null,
): Partial<ReproSessionContext> => ({
  audio: activity.audio,
  audio_format: activity.audioFormat ?? undefined,
  audio_via: activity.audioVia ?? undefined,
  audio_book: anonymize(activity.audioBook) ?? undefined,
  voduro: activity.voduro ?? 'none',
  voduro_book: anonymize(activity.voduroBook) ?? undefined,
  downloads_active: activity.downloadsActive,
  sync: activity.syncing.toSorted().join(',') || 'none',
})

/** The shape of a link without its ids: "book/[id]". */
export function deepLinkPattern(url: string): string {
  const [, scheme, host = '', path = ''] = /^([a-z][a-z\d+.-]*):\/\/([^/?#]*)([^?#]*)/i.exec(url) ?? []
  if (!scheme) return 'unknown'
  const segments = [/^https?$/i.test(scheme) ? '' : host, ...path.split('/')].filter(Boolean).slice(0, 6)
  return (
    segments
      .map((segment, index) =>
        index === 0 && /^[a-z][a-z-]{0,23}$/i.test(segment) ? segment.toLowerCase() : '[id]',
      )
      .join('/') || 'root'
  )
}
