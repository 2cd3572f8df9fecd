import { debounce } from 'es-toolkit/function'
import { useEffect, useEffectEvent, useRef } from 'react'
import { logger } from '#app/core/logging/logger.ts'
import { getNewestProgressChangeAt, onPlacesWritten } from '#app/database/positions/positions.ts'
import { errorText } from '#app/lib/error-text.ts'
import { useIsFocused, useIsNotBackground } from '#app/ui/layout/focus-hooks.ts'

/** The player stores its position shortly after it starts or stops. */
const PLAYBACK_SETTLE_MS = 1000
const PLACE_SETTLE_MS = 300

type Options = {
  shelvesReadAt: number | undefined
  refetch: () => unknown
  listeningBookUuid?: string | null
}

/** Reads the shelves again whenever they come into view, because reading stores positions without invalidating them. */
export function useHomeShelvesProgressRefresh({ shelvesReadAt, refetch, listeningBookUuid }: Options): void {
  const isFocused = useIsFocused()
  const inView = useIsNotBackground() && isFocused
  const checking = useRef(false)

  const refetchIfBehind = useEffectEvent((newestChangeAt: number) => {
    if (shelvesReadAt !== undefined && newestChangeAt > shelvesReadAt) refetch()
  })
  const check = useEffectEvent(() => {
    if (checking.current || !inView || shelvesReadAt === undefined) return
    checking.current = true
    getNewestProgressChangeAt()
      .then((newest) => refetchIfBehind(newest))
      .catch((error: unknown) => logger.debug('[home] progress check failed', errorText(error)))
      .finally(() => {
        checking.current = false
      })
  })

  useEffect(() => {
    if (!inView) return
    check()
    // The place of a book whose reader has just closed settles a moment later
    const checkSoon = debounce(() => check(), PLACE_SETTLE_MS)
    const stop = onPlacesWritten(checkSoon)
    return () => {
      stop()
      checkSoon.cancel()
    }
  }, [inView])
  useEffect(() => {
    const timer = setTimeout(() => check(), PLAYBACK_SETTLE_MS)
    return () => clearTimeout(timer)
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- a change of the playing book is the trigger
  }, [listeningBookUuid])
}
