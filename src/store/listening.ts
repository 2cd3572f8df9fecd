import { createListenerMiddleware } from '@reduxjs/toolkit'
import { logger } from '#app/core/logging/logger.ts'
import { reportException } from '#app/core/reporting/crash-reports.ts'
import type { AppDispatch, RootState } from './types.ts'
import { noticeUnsaved } from './unsaved-notice.ts'

/** Made apart from the store, so that listeners can be there before it. */
export const listenerMiddleware = createListenerMiddleware({
  onError(error, errorInfo) {
    noticeUnsaved(error)
    logger.warn(`[listenerMiddleware] UNCAUGHT in ${errorInfo.raisedBy}:`, error)
    reportException(error, { errorInfo })
  },
})

/** Runs an effect after each action that fits. An effect that fails stops neither the others nor later ones. */
export const startAppListening = listenerMiddleware.startListening.withTypes<RootState, AppDispatch>()
