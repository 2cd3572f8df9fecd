import {
  type ActionMatchingAnyOf,
  createListenerMiddleware,
  isAnyOf,
  type ListenerEffect,
} from '@reduxjs/toolkit'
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

type Trigger = Parameters<typeof isAnyOf>[number]

/** Runs an effect after an action, which is named by its creator or recognised by a matcher. */
export const onAction = <T extends Trigger>(
  trigger: T,
  effect: ListenerEffect<ActionMatchingAnyOf<[T]>, RootState, AppDispatch>,
) =>
  startAppListening({
    matcher: isAnyOf(trigger),
    effect: effect as ListenerEffect<any, RootState, AppDispatch>,
  })
