import type { BookFormat } from '#app/database/schema.ts'

/**
 * What a request for a download knows and its runner needs. Kept in memory only: these addresses and tokens
 * must not outlive the app.
 */
type AbsDownloadInfo = {
  serverUuid: string
  baseUrl: string
  token: string
  absItemId: string
  format: BookFormat
}
type PlexDownloadInfo = { serverUuid: string; baseUrl: string; token: string; ratingKey: string }

export const handoffKey = (bookUuid: string, format: BookFormat): string => `${bookUuid}:${format}`

export const opdsAcquisitionUrls = new Map<string, string>()
export const absDownloadInfos = new Map<string, AbsDownloadInfo>()
export const plexDownloadInfos = new Map<string, PlexDownloadInfo>()

function take<T>(from: Map<string, T>, key: string): T | null {
  const taken = from.get(key) ?? null
  from.delete(key)
  return taken
}
/** Gives it once. */
export const getOpdsAcquisitionUrl = (bookUuid: string, format: BookFormat): string | null =>
  take(opdsAcquisitionUrls, handoffKey(bookUuid, format))
/** Gives it once. */
export const getPlexDownloadInfo = (bookUuid: string): PlexDownloadInfo | null =>
  take(plexDownloadInfos, handoffKey(bookUuid, 'audiobook'))
/** Stays until it is cleared. */
export const getAbsDownloadInfo = (bookUuid: string, format: BookFormat): AbsDownloadInfo | null =>
  absDownloadInfos.get(handoffKey(bookUuid, format)) ?? null
export const clearAbsDownloadInfo = (bookUuid: string, format: BookFormat): void =>
  void absDownloadInfos.delete(handoffKey(bookUuid, format))
