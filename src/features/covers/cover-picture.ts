import { useEffect, useMemo, useState } from 'react'
import { isWebAddress } from '#app/core/cover-addresses.ts'
import { serverPictureAddress } from '#app/core/server-pictures.ts'
import { afterCoverFailure, type CoverArt } from './cover-art.ts'
import { type CoverAuth, coverAuthHeaders } from './credentials.ts'

/**
 * Goes through a cover's addresses until one can be shown. `auth` is undefined while it isn't known how the server wants
 * to be asked, and null for books of this device.
 */
export function useCoverPicture({ sources, upgrade }: CoverArt, auth: CoverAuth | null | undefined) {
  const first = { of: sources.join('\n'), auth, at: 0, isMissing: false }
  const [attempt, setAttempt] = useState(first)
  if (attempt.of !== first.of || attempt.auth !== auth) {
    // no server was asked before it was known how: what failed until then were files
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
  // each asking for headers can give others, and the picture would be asked for again
  const picture = useMemo(() => {
    if (!uri || (auth === undefined && isWebAddress(uri))) return null
    return { uri, headers: coverAuthHeaders(uri, auth) }
  }, [uri, auth])

  const onError = () => {
    if (newer) return setLoaded(null)
    const verdict = afterCoverFailure(sources, at)
    // an image may hold on to this function while the rest moves on
    setAttempt((now) => {
      if (now.at !== at || verdict === 'hold') return now
      return verdict === 'next' ? { ...now, at: at + 1 } : { ...now, isMissing: true }
    })
  }
  return { picture, isMissing, onError }
}
