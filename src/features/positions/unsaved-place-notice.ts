import { isDiskFull, isUnwritable } from '#app/lib/error-text.ts'
import { hasPassed } from '#app/lib/has-passed.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { prepareNoticeToast } from '#app/store/undo-toast.ts'

const GAP_MS = 60_000
const NOTICE_MS = 10_000
const FULL = "Your disk is full, so your place can't be saved. Free up some space and keep Lectern open."
const UNWRITABLE =
  "The disk with your library can't be written, so your place can't be saved. Check it and keep Lectern open."

let dispatch: AppDispatch | null = null
let last = { notice: '', at: -Infinity }

export function startUnsavedPlaceNotices(to: AppDispatch): void {
  dispatch = to
}

/** Returns whether the library can't be written. Then it also shows a notice, at most once a minute. */
export function noticeUnsavedPlace(error: unknown): boolean {
  if (!isUnwritable(error)) return false
  const notice = isDiskFull(error) ? FULL : UNWRITABLE
  if (notice !== last.notice || hasPassed(GAP_MS, last.at)) {
    last = { notice, at: Date.now() }
    dispatch?.(prepareNoticeToast(notice, last.at, NOTICE_MS))
  }
  return true
}
