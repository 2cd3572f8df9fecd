import { getStatus } from '#app/database/shelves/statuses.ts'
import { onAction } from '#app/store/listening.ts'
import { bookRecordEndpoints } from './book-endpoints.ts'
import { patchListedBooks } from './cached-books.ts'
import { entryHoldsCopy } from './downloaded-formats.ts'
import { shelfEndpoints } from './shelf-endpoints.ts'

/**
 * Shows a new status in every cached row at once, because storing it and reading the shelves again takes a moment in a
 * large library. After a failed write the shelves are read again too, which shows the old status.
 */
export function startCachedStatusListeners(): void {
  onAction(bookRecordEndpoints.endpoints.updateStatus.matchPending, async ({ meta }, api) => {
    const { dispatch } = api
    const { bookUuid, statusUuid } = meta.arg.originalArgs
    const status = await getStatus(statusUuid)
    if (!status) return
    patchListedBooks(dispatch, bookUuid, (entry) => {
      entry.status = { ...status, dirty: 'true' }
    })
    const home = shelfEndpoints.endpoints.getHomeShelfSources.select()(api.getState()).data
    if (!home) return
    const shown = [home.currentlyReading, home.onDevice, home.recentlyAdded, home.completed]
    const book = shown.flat().find((row) => entryHoldsCopy(row, bookUuid))
    if (!book) return
    const others = home.completed.filter(({ uuid }) => uuid !== book.uuid)
    dispatch(
      shelfEndpoints.util.updateQueryData('getHomeShelfSources', undefined, (shelves) => {
        shelves.completed = status.name === 'Completed' ? [book, ...others] : others
      }),
    )
  })
}
