import { isDiskFull } from '#app/lib/error-text.ts'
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
  const now = Date.now()
  if (now - lastNoticeAt > GAP_MS) {
    lastNoticeAt = now
    dispatch?.(prepareNoticeToast(NOTICE, now, NOTICE_MS))
  }
  return true
}
