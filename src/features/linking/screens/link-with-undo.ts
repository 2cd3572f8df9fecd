import { bookLinksEndpoints } from '#app/features/linking/endpoints.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { prepareUndoToast } from '#app/store/undo-toast.ts'

/** Links another copy to a book and offers to undo that, or says why it failed. Returns whether they are linked. */
export async function linkWithUndo(
  dispatch: AppDispatch,
  {
    bookUuid,
    otherUuid,
    reason,
    toast,
  }: { bookUuid: string; otherUuid: string; reason?: string; toast: string },
): Promise<boolean> {
  const { linkBooks, restoreLinks } = bookLinksEndpoints.endpoints
  const { data, error } = await dispatch(
    linkBooks.initiate({ bookUuids: [bookUuid, otherUuid], reason }, { track: false }),
  )
  if (error) {
    void showAlert('Could not link', syncErrorMessage(error))
    return false
  }
  dispatch(prepareUndoToast(toast, () => dispatch(restoreLinks.initiate(data.before, { track: false }))))
  return true
}
