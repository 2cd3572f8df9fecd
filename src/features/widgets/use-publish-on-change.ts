import { useEffect, useRef } from 'react'
import { logger } from '#app/core/logging/logger.ts'

/*
 * Widgets and the menu of the app's icon live outside of the app, so they are told what has changed, and only then.
 */

/** What fails is only tried again with the next change. */
export function usePublishOnChange(signature: string, publish: () => Promise<void>, failure: string): void {
  const last = useRef<string>(undefined)
  useEffect(() => {
    if (signature === last.current) return
    last.current = signature
    publish().catch((error: unknown) => logger.warn(failure, error))
  })
}
