import { useEffect, useMemo, useState } from 'react'
import { isWebAddress } from '#app/core/cover-addresses.ts'
import { serverPictureAddress } from '#app/core/server-pictures.ts'
import { afterCoverFailure, type CoverArt } from './cover-art.ts'
import { type CoverAuth, coverAuthHeaders } from './credentials.ts'

/** Where the covers of downloaded books were looked for in vain. Each try leaves an error in the browser's console. */
const missingFiles = new Set<string>()

function afterFailure(sources: readonly string[], at: number) {
  const verdict = afterCoverFailure(sources, at)
  return { at: verdict === 'next' ? at + 1 : at, isMissing: verdict === 'missing' }
}

/**
 * Goes through a cover's addresses until one can be shown. `auth` is undefined while it isn't known how the server wants
 * to be asked, and null for books of this device. `guess` is a file among the addresses that may never have existed.
 */
export function useCoverPicture(
  { sources, upgrade }: CoverArt,
  auth: CoverAuth | null | undefined,
  guess: string | null,
) {
  const isKnownMissing = guess !== null && missingFiles.has(guess)
  const start = isKnownMissing ? afterFailure(sources, 0) : { at: 0, isMissing: false }
  const first = { of: sources.join('\n'), auth, ...start }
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
    if (guess && sources[at] === guess) missingFiles.add(guess)
    // an image may hold on to this function while the rest moves on
    setAttempt((now) => (now.at === at ? { ...now, ...afterFailure(sources, at) } : now))
  }
  return { picture, isMissing, onError }
}
