import type { TtsDownloadProgress, TtsModelPackage } from '#app/platform/speech/voices.ts'

/** By package key. */
export type Downloads = Partial<Record<string, TtsDownloadProgress>>

export const formatMB = (bytes: number): string => `${(bytes / 1_000_000).toFixed(1)} MB`

export function packageSubtitle(
  { present, partial, sizeBytes, approxBytes }: TtsModelPackage,
  download?: TtsDownloadProgress,
): string {
  if (download) {
    const { progress, bytesTotal = approxBytes, bytesDone = progress * bytesTotal } = download
    return `Downloading… ${Math.round(Math.min(progress, 1) * 100)}% · ${formatMB(bytesDone)} of ${formatMB(bytesTotal)}`
  }
  if (present) return `Downloaded · ${formatMB(sizeBytes)} · tap to delete`
  return partial
    ? `Partly downloaded · ${formatMB(sizeBytes)} of ~${formatMB(approxBytes)} · tap to finish or delete`
    : `Not downloaded · ~${formatMB(approxBytes)} · tap to download`
}

/** The package, or one that shares a file with it, is being downloaded. */
export const packageBusy = (
  model: TtsModelPackage,
  all: readonly TtsModelPackage[],
  downloads: Downloads,
): boolean =>
  !!downloads[model.key] ||
  all.some(({ key, fileKeys }) => downloads[key] && fileKeys.some((file) => model.fileKeys.includes(file)))
