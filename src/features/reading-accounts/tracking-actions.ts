import { listEndpoints } from '#app/features/library/list-endpoints.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { scheduleOutboxDrain } from './drain.ts'
import { ensureMappedList, existingListFor } from './mapped-lists.ts'
import { NOT_TRACKED, releaseHeldChanges, withdrawChanges } from './outbox.ts'
import { enqueueRolePush } from './pushes.ts'
import { type ListRole, type ReadingAccount } from './queries.ts'
import { SHELF_TITLES } from './synced-lists.ts'
import { updateTracking } from './tracking-preference.ts'

/** Switches tracking on or off for a book. While it is off, only what the user wrote waits to be sent. */
export async function setDontTrack(
  dispatch: AppDispatch,
  bookUuid: string,
  dontTrack: boolean,
): Promise<void> {
  await updateTracking(dispatch, bookUuid, { dontTrack })
  if (dontTrack) return withdrawChanges(bookUuid, NOT_TRACKED)
  await releaseHeldChanges(bookUuid, NOT_TRACKED)
  scheduleOutboxDrain()
}

/**
 * Adds the book to the shelf's list. For a shelf without a list, asks whether to choose one or to send only this book.
 */
export async function chooseShelf(
  dispatch: AppDispatch,
  account: ReadingAccount,
  bookUuid: string,
  role: ListRole,
): Promise<unknown> {
  const addTo = (listUuid: string) =>
    dispatch(listEndpoints.endpoints.addBookToList.initiate({ bookUuid, listUuid }, { track: false }))
  const mapped = account.options.listMappings[role]
  if (mapped) return addTo(mapped)

  const shelf = SHELF_TITLES[role]
  const listName = await existingListFor(account, role).catch(() => null)
  const offer = listName
    ? `Link your “${listName}” list to ${shelf}, so adding a book to it syncs with Hardcover too?`
    : `No list stands for ${shelf} yet. Create one linked to it, so adding a book to the list syncs it with Hardcover too?`
  const link = listName ? 'Link List' : 'Create List'
  const answer = await showAlert(`${shelf} on Hardcover`, `${offer} Or just sync this book's state.`, [
    { text: 'Cancel', style: 'cancel' },
    { text: 'Just Sync' },
    { text: link },
  ])
  if (answer === 'Just Sync') return enqueueRolePush(bookUuid, role)
  if (answer !== link) return undefined
  const listUuid = await ensureMappedList(account, role).catch(async (error: unknown) => {
    await showAlert('Could not link the list', syncErrorMessage(error))
  })
  return listUuid && addTo(listUuid)
}
