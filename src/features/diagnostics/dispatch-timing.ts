import type { Middleware } from '@reduxjs/toolkit'
import { noteOwnSlice, noteRecentWork } from '#app/core/performance/marks.ts'
import { recordOf } from '#app/lib/json/loose-json.ts'

const DISPATCH_SLICE_MS = 50

/** Returns the name of an action for the stall monitor. */
function dispatchLabel(action: unknown): string {
  if (typeof action !== 'object' || action === null) return 'dispatch thunk'
  const { type, meta } = recordOf(action)
  const { endpointName } = recordOf(recordOf(meta).arg)
  const label = `dispatch ${typeof type === 'string' ? type : 'unknown'}`
  return typeof endpointName === 'string' ? `${label} ${endpointName}` : label
}

/** Must be the first middleware, so that its measurement includes everything that an action triggers. */
export const dispatchTimingMiddleware: Middleware = () => (next) => (action) => {
  const start = Date.now()
  try {
    return next(action)
  } finally {
    const end = Date.now()
    noteRecentWork(end, action, dispatchLabel)
    if (end - start >= DISPATCH_SLICE_MS) noteOwnSlice(dispatchLabel(action), start, end)
  }
}
