import { type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import { View, type StyleProp, type ViewStyle } from 'react-native'
import { serverPictureAddress } from '#app/core/server-pictures.ts'
import { ImageView, type ImageViewProps } from '#app/platform/display/image-view.tsx'
import { forgetImageAddress, knownImageAddress } from '#app/platform/display/images.ts'

type Props = Omit<ImageViewProps, 'address' | 'onError'> & {
  uri: string
  /** Sent to the picture's server. */
  headers?: Record<string, string>
  /** Called when the picture is missing or can't be shown. */
  onError?: () => void
  /** Fills the box behind the picture. */
  placeholder?: ReactNode
  style?: StyleProp<ViewStyle>
}

/** A picture from a file or a server. Pictures from servers are cached on the device. */
export function CachedImage({ uri, headers, onError, placeholder, style, ...look }: Props) {
  const asked = JSON.stringify([uri, headers])
  type Shown = { asked: string; address?: string; isAtHand?: boolean; again?: boolean; isGivenUp?: boolean }
  const firstLook = (): Shown => {
    const address = knownImageAddress(uri)
    return { asked, address, isAtHand: !!address }
  }
  const [shown, setShown] = useState(firstLook)
  if (shown.asked !== asked) setShown(firstLook())

  const find = useEffectEvent(() => serverPictureAddress(uri, headers))
  const fail = useEffectEvent(() => onError?.())
  useEffect(() => {
    if (shown.address || shown.isGivenUp) return
    let wanted = true
    find().then(
      (address) => wanted && setShown({ ...shown, address }),
      () => wanted && fail(),
    )
    return () => void (wanted = false)
  }, [shown])

  const failedToShow = () => {
    forgetImageAddress(uri)
    setShown({ asked, again: true, isGivenUp: shown.again })
    if (shown.again) onError?.()
  }
  return (
    // A picture on the device appears within a frame or two, and drawing the placeholder takes longer than that
    <View
      aria-hidden
      className={placeholder && shown.isAtHand ? 'bg-secondary' : ''}
      style={[{ overflow: 'hidden' }, style]}
    >
      {!shown.isAtHand && placeholder}
      {shown.address && <ImageView {...look} address={shown.address} onError={failedToShow} />}
    </View>
  )
}
