import type { Middleware } from '@reduxjs/toolkit'
import { noteOwnSlice } from '#app/core/performance/marks.ts'

const worthNotingMs = 50

/** What the stall monitor calls an action. */
export function dispatchLabel(action: unknown): string {
  if (typeof action !== 'object' || action === null) return 'dispatch thunk'
  const { type, meta } = action as { type?: unknown; meta?: { arg?: { endpointName?: unknown } } }
  const label = `dispatch ${typeof type === 'string' ? type : 'unknown'}`
  const endpoint = meta?.arg?.endpointName
  return typeof endpoint === 'string' ? `${label} ${endpoint}` : label
}

/** Stands first in the chain, so that it times everything that an action sets off at once. */
export const dispatchTimingMiddleware: Middleware = () => (next) => (action) => {
  const start = Date.now()
  try {
    return next(action)
  } finally {
    const end = Date.now()
    if (end - start >= worthNotingMs) noteOwnSlice(dispatchLabel(action), start, end)
  }
}
