import { useEffect } from 'react'
import { deferUntilSettled } from '#app/core/idle.ts'
import { logger } from '#app/core/logging/logger.ts'
import { migrationsCompleted } from '#app/database/connection/migrations-gate.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { onAppState } from '#app/platform/app-state.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import type { AppDispatch } from '#app/store/types.ts'

async function check(dispatch: AppDispatch): Promise<void> {
  try {
    await migrationsCompleted()
    await (await import('./check.ts')).runSerialsCheck('foreground', dispatch)
  } catch (error) {
    logger.warn(`[serials] foreground check failed: ${syncErrorMessage(error)}`)
  }
}

/**
 * Renders nothing. Looks for new chapters whenever the app comes to the front, while a serial source is switched on.
 */
export function SerialsForegroundCheck(): null {
  const dispatch = useAppDispatch()
  const { isOn } = useGetGlobalPreferencesQuery(undefined, {
    selectFromResult: ({ data }) => ({ isOn: Boolean(data?.showPatreon || data?.showRoyalRoad) }),
  })
  useEffect(() => {
    if (!isOn) return undefined
    const schedule = () => deferUntilSettled(() => check(dispatch), { minDelayMs: 3000 })
    let cancel = schedule()
    const unsubscribe = onAppState((state) => {
      if (state !== 'active') return
      cancel()
      cancel = schedule()
    })
    return () => {
      cancel()
      unsubscribe()
    }
  }, [isOn, dispatch])
  return null
}
