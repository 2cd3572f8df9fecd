import type { TtsDownloadProgress, TtsModelPackage } from '#app/platform/speech/voices.ts'

/** The running downloads, by package key. */
export type Downloads = Partial<Record<string, TtsDownloadProgress>>

export const formatSize = (bytes: number): string =>
  bytes < 1e9 ? `${(bytes / 1e6).toFixed(1)} MB` : `${(bytes / 1e9).toFixed(1)} GB`

export function packageSubtitle(
  { present, partial, sizeBytes, approxBytes }: TtsModelPackage,
  download?: TtsDownloadProgress,
): string {
  if (download) {
    const { progress, bytesTotal = approxBytes, bytesDone = progress * bytesTotal } = download
    return `Downloading… ${Math.round(Math.min(progress, 1) * 100)}% · ${formatSize(bytesDone)} of ${formatSize(bytesTotal)}`
  }
  if (present) return `Downloaded · ${formatSize(sizeBytes)} · tap to delete`
  return partial
    ? `Partly downloaded · ${formatSize(sizeBytes)} of ~${formatSize(approxBytes)} · tap to finish or delete`
    : `Not downloaded · ~${formatSize(approxBytes)} · tap to download`
}

/** Returns whether the package, or one that shares a file with it, is being downloaded. */
export const packageBusy = (
  model: TtsModelPackage,
  all: readonly TtsModelPackage[],
  downloads: Downloads,
): boolean =>
  !!downloads[model.key] ||
  all.some(({ key, fileKeys }) => downloads[key] && fileKeys.some((file) => model.fileKeys.includes(file)))
