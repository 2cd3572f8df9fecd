import { useEffect, useRef } from 'react'
import type { MediaSessionOpenRequest } from '#app/features/playback/open-request.ts'

/** Sends a request when it differs from the last one that this component sent. */
export function useMediaSessionOpen(
  request: MediaSessionOpenRequest | null,
  open: (request: MediaSessionOpenRequest) => void,
  enabled = true,
  suspended = false,
): void {
  const lastSent = useRef<string>(null)
  useEffect(() => {
    if (!request || !enabled || suspended) return
    const identity = JSON.stringify(request)
    if (identity === lastSent.current) return
    lastSent.current = identity
    open(request)
  }, [request, open, enabled, suspended])
}
