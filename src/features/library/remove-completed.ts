import { logger } from '#app/core/logging/logger.ts'
import { getBookLinkState } from '#app/database/links/book-link-state.ts'
import { completedBooksOnList, listsToRemoveCompletedBookFrom } from '#app/database/shelves/completion.ts'
import { getLists } from '#app/database/shelves/reading-lists.ts'
import { startAppListening } from '#app/store/listening.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { bookRecordEndpoints } from './book-endpoints.ts'
import { libraryReadEndpoints } from './index-endpoints.ts'
import { listEndpoints } from './list-endpoints.ts'

const { getBook, updateStatus } = bookRecordEndpoints.endpoints
const { listBooksOnList } = libraryReadEndpoints.endpoints
const { removeBookFromList, updateList } = listEndpoints.endpoints
const freshly = { subscribe: false, forceRefetch: true }

async function takeOff(dispatch: AppDispatch, bookUuid: string, listUuid: string): Promise<void> {
  try {
    await dispatch(removeBookFromList.initiate({ bookUuid, listUuid })).unwrap()
    logger.info(`[auto-remove-completed] removed ${bookUuid} from list ${listUuid}`)
  } catch (error) {
    logger.error(`[auto-remove-completed] failed to remove ${bookUuid} from ${listUuid}`, error)
  }
}

export function startRemoveCompletedListeners(): void {
  // Lists can be set to drop completed books: removes a book once it is completed.
  startAppListening({
    matcher: updateStatus.matchFulfilled,
    async effect({ meta }, { dispatch }) {
      const { bookUuid } = meta.arg.originalArgs
      const dropping = (await getLists()).filter((list) => list.autoRemoveCompleted === 1)
      if (!dropping.length) return
      const listUuids = new Set(dropping.map(({ uuid }) => uuid))
      const { members } = await getBookLinkState(bookUuid)
      for (const uuid of new Set([bookUuid, ...members.map((member) => member.bookUuid)])) {
        // The cached book may still have its old status
        const book = await dispatch(getBook.initiate({ uuid }, freshly))
          .unwrap()
          .catch(() => null)
        for (const listUuid of book ? listsToRemoveCompletedBookFrom(book, listUuids) : [])
          await takeOff(dispatch, uuid, listUuid)
      }
    },
  })
  // Removes all completed books from a list when the setting is switched on.
  startAppListening({
    matcher: updateList.matchFulfilled,
    async effect({ meta }, { dispatch }) {
      const { uuid: listUuid, patch } = meta.arg.originalArgs
      if (patch.autoRemoveCompleted !== true) return
      const books = await dispatch(listBooksOnList.initiate({ listUuid }, freshly)).unwrap()
      for (const { uuid } of completedBooksOnList(books, listUuid)) await takeOff(dispatch, uuid, listUuid)
    },
  })
}
