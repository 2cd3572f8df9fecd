import { Image, type ImageProps } from 'expo-image'
import { useEffect, useEffectEvent, useState } from 'react'
import { forgetImageAddress, imageAddress, knownImageAddress } from '#app/platform/images.ts'

type Props = Omit<ImageProps, 'source' | 'onError'> & {
  uri: string
  /** For the server that has the picture. */
  headers?: Record<string, string>
  /** There is none, or it can't be shown. */
  onError?: () => void
}

/** A picture from a file or a server. What a server gave once is on the device from then on. */
export function CachedImage({ uri, headers, onError, ...props }: Props) {
  const asked = JSON.stringify([uri, headers])
  type Shown = { asked: string; address?: string; again?: boolean }
  const firstLook = (): Shown => ({ asked, address: knownImageAddress(uri) })
  const [shown, setShown] = useState(firstLook)
  if (shown.asked !== asked) setShown(firstLook())

  const find = useEffectEvent(() => imageAddress(uri, headers))
  const fail = useEffectEvent(() => onError?.())
  useEffect(() => {
    if (shown.address) return
    let wanted = true
    find().then(
      (address) => wanted && setShown({ ...shown, address }),
      () => wanted && fail(),
    )
    return () => void (wanted = false)
  }, [shown])

  const failedToShow = () => {
    if (shown.again) return onError?.()
    forgetImageAddress(uri)
    setShown({ asked, again: true })
  }
  return <Image {...props} source={shown.address} onError={failedToShow} />
}
