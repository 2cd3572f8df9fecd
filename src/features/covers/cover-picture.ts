import { useEffect, useMemo, useState } from 'react'
import { isWebAddress } from '#app/core/cover-addresses.ts'
import { serverPictureAddress } from '#app/core/server-pictures.ts'
import { afterCoverFailure, type CoverArt } from './cover-art.ts'
import { type CoverAuth, coverAuthHeaders } from './credentials.ts'

function afterFailure(sources: readonly string[], at: number) {
  const verdict = afterCoverFailure(sources, at)
  return { at: verdict === 'next' ? at + 1 : at, isMissing: verdict === 'missing' }
}

/**
 * Tries a cover's addresses until one can be shown. `auth` is undefined until the server's credentials are read, and
 * null for books of this device.
 */
export function useCoverPicture({ sources, upgrade }: CoverArt, auth: CoverAuth | null | undefined) {
  const first = { of: sources.join('\n'), auth, at: 0, isMissing: false }
  const [attempt, setAttempt] = useState(first)
  if (attempt.of !== first.of || attempt.auth !== auth) {
    // While `auth` was undefined, only files were tried, so the attempts continue after it is known
    const goesOn = attempt.of === first.of && attempt.auth === undefined
    setAttempt(goesOn ? { ...attempt, auth } : first)
  }
  const { at, isMissing } = attempt

  const [loaded, setLoaded] = useState<string | null>(null)
  useEffect(() => {
    if (!upgrade || auth === undefined) return
    let isWanted = true
    serverPictureAddress(upgrade, coverAuthHeaders(upgrade, auth)).then(
      () => isWanted && setLoaded(upgrade),
      () => {},
    )
    return () => void (isWanted = false)
  }, [upgrade, auth])

  const newer = upgrade === loaded ? upgrade : null
  const uri = isMissing ? undefined : (newer ?? sources[at])
  // Each call can return a new headers object, which would load the picture again
  const picture = useMemo(() => {
    if (!uri || (auth === undefined && isWebAddress(uri))) return null
    return { uri, headers: coverAuthHeaders(uri, auth) }
  }, [uri, auth])

  const onError = () => {
    if (newer) return setLoaded(null)
    // An image may call an outdated version of this function
    setAttempt((now) => (now.at === at ? { ...now, ...afterFailure(sources, at) } : now))
  }
  return { picture, isMissing, onError }
}
