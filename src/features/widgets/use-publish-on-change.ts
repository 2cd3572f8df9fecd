import { useEffect, useRef } from 'react'
import { logger } from '#app/core/logging/logger.ts'

/* Widgets and the menu of the app's icon are outside of the app, so changes are sent to them, and only changes. */

/** After a failure, it is tried again only with the next change. */
export function usePublishOnChange(signature: string, publish: () => Promise<void>, failure: string): void {
  const last = useRef<string>(undefined)
  useEffect(() => {
    if (signature === last.current) return
    last.current = signature
    publish().catch((error: unknown) => logger.warn(failure, error))
  })
}
