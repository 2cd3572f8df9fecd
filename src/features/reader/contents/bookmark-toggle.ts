import { isEqual } from 'es-toolkit/predicate'
import { useCallback, useMemo, useState } from 'react'
import type { Locator } from '#app/lib/publication/locator.ts'
import { randomUUID } from '#app/platform/random.ts'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import {
  useCreateBookmarkMutation,
  useDeleteBookmarksMutation,
  useGetBookBookmarksQuery,
} from './endpoints.ts'

/**
 * Returns the book's bookmarks, and the button for the visible page. That page isn't always the stored position: a
 * finished book that is opened again keeps its end until a page is turned, and with another window size the text is
 * divided differently.
 */
export function useBookmarkToggle(bookUuid: string, placeOnPage: () => Locator) {
  const { currentData: rows } = useGetBookBookmarksQuery({ bookUuid })
  const bookmarks = useMemo(() => rows?.map(({ locator }) => locator), [rows])
  const [shown, setShown] = useState<readonly Locator[]>([])
  const [create] = useCreateBookmarkMutation()
  const [remove] = useDeleteBookmarksMutation()
  const { selectionAsync } = useHapticsSetting()
  const onBookmarksShown = useCallback(
    (next: readonly Locator[]) => setShown((now) => (isEqual(now, next) ? now : next)),
    [],
  )
  const toggle = useCallback(() => {
    void selectionAsync()
    const bookmarkUuids = (rows ?? [])
      .filter(({ locator }) => shown.some((place) => isEqual(place, locator)))
      .map(({ uuid }) => uuid)
    if (bookmarkUuids.length) void remove({ bookmarkUuids })
    else void create({ uuid: randomUUID(), bookUuid, locator: placeOnPage() })
  }, [bookUuid, rows, shown, placeOnPage, create, remove, selectionAsync])
  return { bookmarks, onBookmarksShown, isBookmarked: shown.length > 0, toggle }
}
