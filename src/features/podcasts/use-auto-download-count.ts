import { skipToken } from '@reduxjs/toolkit/query'
import { useGetBookPreferencesQuery, useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { autoDownloadCount } from './auto-download-rules.ts'

/** Returns the show's own count, else the global one. */
export function useAutoDownloadCount(bookUuid: string | undefined): number {
  const { data: global } = useGetGlobalPreferencesQuery()
  const { currentData: own } = useGetBookPreferencesQuery(bookUuid ? { uuid: bookUuid } : skipToken)
  return autoDownloadCount(own?.podcastAutoDownload, autoDownloadCount(global?.podcasts.autoDownload))
}
