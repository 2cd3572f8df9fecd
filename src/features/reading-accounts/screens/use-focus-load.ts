import { useFocusEffect } from 'expo-router'
import { useCallback, useState } from 'react'
import { logger } from '#app/core/logging/logger.ts'

/**
 * Calls `load` whenever the screen gets the focus, and ignores a result that arrives after it lost it. `load` must be
 * stable.
 */
export function useFocusLoad<Value>(load: () => Promise<Value>) {
  const [value, setValue] = useState<Value>()
  useFocusEffect(
    useCallback(() => {
      let isFocused = true
      load().then(
        (loaded) => isFocused && setValue(loaded),
        (error: unknown) => logger.warn('[reading-accounts] reading the outbox failed', error),
      )
      return () => {
        isFocused = false
      }
    }, [load]),
  )
  return [value, setValue] as const
}
