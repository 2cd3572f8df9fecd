import { skipToken } from '@reduxjs/toolkit/query'
import { useCallback } from 'react'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { useVoduroBook } from '#app/features/reader/book-context.ts'
import { randomUUID } from '#app/platform/random.ts'
import { useHapticsSetting } from '#app/ui/haptics.ts'
import {
  useCreateBookmarkMutation,
  useDeleteBookmarksMutation,
  useGetBookBookmarksQuery,
} from './endpoints.ts'

/** Bookmarks the book's stored position, which the reader keeps at the page on screen. */
export function useBookmarkToggle(given?: EntryBook) {
  const inContext = useVoduroBook().book
  const book = given ?? inContext
  const bookUuid = book?.uuid
  const locator = book?.position?.locator
  const { currentData: bookmarks } = useGetBookBookmarksQuery(bookUuid ? { bookUuid } : skipToken)
  const [create] = useCreateBookmarkMutation()
  const [remove] = useDeleteBookmarksMutation()
  const { selectionAsync } = useHapticsSetting()
  const currentUuid =
    locator &&
    bookmarks?.find(
      ({ locator: marked }) =>
        marked.href === locator.href && marked.locations?.progression === locator.locations?.progression,
    )?.uuid
  const toggle = useCallback(() => {
    if (!bookUuid || !locator) return
    void selectionAsync()
    if (currentUuid) void remove({ bookUuid, bookmarkUuids: [currentUuid] })
    else void create({ uuid: randomUUID(), bookUuid, locator })
  }, [bookUuid, locator, currentUuid, create, remove, selectionAsync])
  return { isBookmarked: !!currentUuid, toggle }
}
