import { delay } from 'es-toolkit/promise'
import { plexForwardUrl, plexSignInUrl } from '#app/core/build-flags.ts'
import { IS_ANDROID } from '#app/platform/system.ts'
import { openWebSignIn } from '#app/platform/web/web-sign-in.ts'
import { createPin, fetchUserInfo } from '#app/services/plex/account/account-api.ts'
import { buildPlexQueryParams, PLEX_CLIENT_INFO } from '#app/services/plex/account/protocol.ts'
import { plexAccountToken } from '#app/services/plex/account/session.ts'
import { pollPlexPin } from '#app/services/plex/account/slice.ts'
import { PlexAuthenticationError } from '#app/services/plex/account/transport.ts'
import type { AppDispatch } from '#app/store/types.ts'

const isRefused = (token: string) =>
  fetchUserInfo(token).then(
    () => false,
    (error: unknown) => error instanceof PlexAuthenticationError,
  )

/**
 * Signs in to Plex. Returns false when the user closed the page or the signal was aborted. If Plex still accepts the
 * token, no PIN is needed.
 */
export async function signInToPlex(
  dispatch: AppDispatch,
  { signal, onPolling }: { signal: AbortSignal; onPolling: () => void },
): Promise<boolean> {
  const heldToken = await dispatch(plexAccountToken())
  if (heldToken && !(await isRefused(heldToken))) return !signal.aborted
  const pin = await createPin()
  if (signal.aborted) return false

  // Users close the page as soon as it says "thanks", before the next poll has received the token
  const { forwardUrl, cancelDelayMs } = IS_ANDROID
    ? { forwardUrl: plexForwardUrl(), cancelDelayMs: 8000 }
    : { forwardUrl: null, cancelDelayMs: 3000 }
  const query = buildPlexQueryParams({
    clientID: pin.clientIdentifier,
    code: pin.code,
    'context[device][product]': PLEX_CLIENT_INFO.PRODUCT,
    'context[device][platform]': PLEX_CLIENT_INFO.PLATFORM,
    forwardUrl,
  })
  const page = new AbortController()
  const poll = dispatch(pollPlexPin({ pinId: pin.id }))
  let pageError: string | undefined
  signal.addEventListener('abort', () => poll.abort())
  onPolling()
  void openWebSignIn(`${plexSignInUrl()}#?${query}`, forwardUrl, { signal: page.signal }).then(
    async (ending) => {
      if (ending.type === 'error') pageError = ending.message
      else if (ending.type === 'cancel') await delay(cancelDelayMs)
      else return
      poll.abort()
    },
  )

  const outcome = await poll
  page.abort()
  if (pollPlexPin.fulfilled.match(outcome)) return true
  if (outcome.meta.aborted && !pageError) return false
  throw new Error(pageError ?? outcome.error.message ?? 'Authentication failed')
}
