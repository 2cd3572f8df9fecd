import { skipToken } from '@reduxjs/toolkit/query'
import { useMemo } from 'react'
import { useGetBookQuery } from '#app/features/library/book-endpoints.ts'
import { getCurrentlyPlayingBookUuid, getCurrentlyPlayingFormat } from '#app/features/playback/selectors.ts'
import { useAppSelector } from '#app/store/hooks.ts'

/** The book and format of the open session. */
export function useCurrentlyPlayingBook() {
  const bookUuid = useAppSelector(getCurrentlyPlayingBookUuid)
  const format = useAppSelector(getCurrentlyPlayingFormat)
  const { currentData: book } = useGetBookQuery(bookUuid ? { uuid: bookUuid } : skipToken)
  return useMemo(() => ({ bookUuid, format, book }), [bookUuid, format, book])
}
