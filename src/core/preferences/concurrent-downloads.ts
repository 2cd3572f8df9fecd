/** How many formats may be on their way at once. */
export const MIN_CONCURRENT_DOWNLOADS = 1
export const MAX_CONCURRENT_DOWNLOADS = 6
export const DEFAULT_CONCURRENT_DOWNLOADS = 3

export const clampConcurrentDownloads = (value: unknown): number =>
  Number.isFinite(value)
    ? Math.min(MAX_CONCURRENT_DOWNLOADS, Math.max(MIN_CONCURRENT_DOWNLOADS, Math.floor(value as number)))
    : DEFAULT_CONCURRENT_DOWNLOADS
