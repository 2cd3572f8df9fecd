import { deferUntilSettled } from '#app/core/idle.ts'
import { logger } from '#app/core/logging/logger.ts'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'
import { completedBooksOnList, listsToRemoveCompletedBookFrom } from '#app/database/shelves/completion.ts'
import { getListMembershipsForBooks, getLists } from '#app/database/shelves/reading-lists.ts'
import { textLeft } from '#app/features/playback/text-left.ts'
import { listMembershipsArrived, migrationsComplete, statusesArrived } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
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

/** Takes the completed ones of these books, with their copies, off the lists that are set to drop them. */
async function dropFromLists(dispatch: AppDispatch, bookUuids: readonly string[]): Promise<void> {
  const dropping = (await getLists()).filter((list) => list.autoRemoveCompleted === 1)
  if (!dropping.length) return
  const listUuids = new Set(dropping.map(({ uuid }) => uuid))
  const memberships = await getListMembershipsForBooks(await entryMemberUuidsOf(bookUuids))
  const listed = memberships.filter(({ listUuid }) => listUuids.has(listUuid))
  for (const uuid of new Set(listed.map(({ bookUuid }) => bookUuid))) {
    // The cached book may still have its old status
    const book = await dispatch(getBook.initiate({ uuid }, freshly))
      .unwrap()
      .catch(() => null)
    for (const listUuid of book ? listsToRemoveCompletedBookFrom(book, listUuids) : [])
      await takeOff(dispatch, uuid, listUuid)
  }
}

async function dropAllFromList(dispatch: AppDispatch, listUuid: string): Promise<void> {
  const books = await dispatch(listBooksOnList.initiate({ listUuid }, freshly)).unwrap()
  for (const { uuid } of completedBooksOnList(books, listUuid)) await takeOff(dispatch, uuid, listUuid)
}

export function startRemoveCompletedListeners(): void {
  onAction(updateStatus.matchFulfilled, async ({ meta }, listener) => {
    const { bookUuid } = meta.arg.originalArgs
    await textLeft(bookUuid, listener)
    await dropFromLists(listener.dispatch, [bookUuid])
  })
  onAction(statusesArrived, ({ payload }, { dispatch }) => dropFromLists(dispatch, payload.bookUuids))
  // Another device put them there before it knew that they were finished
  onAction(listMembershipsArrived, ({ payload }, { dispatch }) =>
    dropFromLists(
      dispatch,
      payload.memberships.map(({ bookUuid }) => bookUuid),
    ),
  )
  onAction(updateList.matchFulfilled, async ({ meta }, { dispatch }) => {
    const { uuid, patch } = meta.arg.originalArgs
    if (patch.autoRemoveCompleted === true) await dropAllFromList(dispatch, uuid)
  })
  // The app may have been closed between a book's new status and its removal
  onAction(
    migrationsComplete,
    (_, { dispatch }) =>
      void deferUntilSettled(async () => {
        for (const { uuid, autoRemoveCompleted } of await getLists())
          if (autoRemoveCompleted === 1) await dropAllFromList(dispatch, uuid)
      }),
  )
}
