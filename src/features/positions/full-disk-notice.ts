import { isDiskFull } from '#app/lib/error-text.ts'
import { hasPassed } from '#app/lib/has-passed.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { prepareNoticeToast } from '#app/store/undo-toast.ts'

const GAP_MS = 60_000
const NOTICE_MS = 10_000
const NOTICE = "Your disk is full, so your place can't be saved. Free up some space and keep Lectern open."

let dispatch: AppDispatch | null = null
let lastNoticeAt = -Infinity

export function startFullDiskNotices(to: AppDispatch): void {
  dispatch = to
}

/** Returns whether the disk was full. Then it also shows a notice, at most once a minute. */
export function noticeFullDisk(error: unknown): boolean {
  if (!isDiskFull(error)) return false
  if (hasPassed(GAP_MS, lastNoticeAt)) {
    lastNoticeAt = Date.now()
    dispatch?.(prepareNoticeToast(NOTICE, lastNoticeAt, NOTICE_MS))
  }
  return true
}
