import { createSlice, type PayloadAction } from '@reduxjs/toolkit'

export type UndoToast = {
  id: number
  message: string
  /** When it goes away by itself, in milliseconds since 1970. */
  expiresAt: number
  /** False for a message without an undo button. */
  undoable?: boolean
  /** Makes the whole toast a button with this label. */
  actionLabel?: string
}

const initialState: { current: UndoToast | null } = { current: null }

/** The toast that is shown, with a button to undo or to go on. */
export const undoToastSlice = createSlice({
  name: 'undoToast',
  initialState,
  reducers: {
    undoToastShown(state, { payload }: PayloadAction<UndoToast>) {
      state.current = payload
    },
    undoToastDismissed(state, { payload }: PayloadAction<{ id: number }>) {
      if (state.current?.id === payload.id) state.current = null
    },
  },
})
export const { undoToastShown, undoToastDismissed } = undoToastSlice.actions

const UNDO_TOAST_MS = 5000

/** Whether an "Undo" is on the screen, which a notice that nobody waits for must not replace. */
export const isUndoShown = ({ undoToast: { current } }: { undoToast: typeof initialState }): boolean =>
  current !== null && current.undoable !== false

type Callback = () => Promise<unknown>
let lastId = 0
/** The action of the latest toast's button. Older ones can't be undone any more. */
let pending: { id: number; callback: Callback } | undefined

function prepare(toast: Omit<UndoToast, 'id'>, callback?: Callback) {
  const id = ++lastId
  pending = callback && { id, callback }
  return undoToastShown({ id, ...toast })
}

/** These return the action that shows the toast. */
export const prepareUndoToast = (
  message: string,
  undo: Callback,
  now = Date.now(),
  durationMs = UNDO_TOAST_MS,
) => prepare({ message, expiresAt: now + durationMs }, undo)
export const prepareNoticeToast = (message: string, now = Date.now(), durationMs = UNDO_TOAST_MS) =>
  prepare({ message, expiresAt: now + durationMs, undoable: false })
export const prepareActionToast = (
  message: string,
  actionLabel: string,
  action: Callback,
  now = Date.now(),
  durationMs = UNDO_TOAST_MS,
) => prepare({ message, expiresAt: now + durationMs, undoable: false, actionLabel }, action)

export function forgetUndo(id: number): void {
  if (pending?.id === id) pending = undefined
}
/** Runs the callback of the toast's button once. Returns false when there is nothing to do any more. */
export async function runUndo(id: number): Promise<boolean> {
  if (pending?.id !== id) return false
  const { callback } = pending
  pending = undefined
  await callback()
  return true
}
