import { useState, type ComponentProps, type ReactNode } from 'react'
import { StyleSheet, View } from 'react-native'
import { CachedImage } from './cached-image.tsx'

type Size = { width: number; height: number }

/** Returns the largest size that fits into the box. Undefined while one of the two has no size. */
export function fitInside(box: Size | undefined, natural: Size | undefined): Size | undefined {
  if (!box || !natural?.width || !natural.height) return undefined
  const scale = Math.min(box.width / natural.width, box.height / natural.height)
  return { width: Math.round(natural.width * scale), height: Math.round(natural.height * scale) }
}

/** Separates a white cover from a white page, and a black one from a dark page. */
const EDGE = { borderWidth: StyleSheet.hairlineWidth, borderColor: '#80808040' }

const replaced = (next: Size) => (now: Size | undefined) =>
  now?.width === next.width && now.height === next.height ? now : next

/** Shows a whole picture, with rounded corners that follow the picture and not its box. */
export function WholeImage({
  radius,
  placeholder,
  style,
  ...image
}: ComponentProps<typeof CachedImage> & {
  radius: number
  /** Shown until the picture has loaded. */
  placeholder: ReactNode
}) {
  const [box, setBox] = useState<Size>()
  const [natural, setNatural] = useState<Size>()
  const size = fitInside(box, natural)
  return (
    <View
      className="size-full items-center justify-center"
      style={style}
      onLayout={({ nativeEvent: { layout } }) => setBox(replaced(layout))}
    >
      {!size && placeholder && (
        <View className="absolute inset-0 overflow-hidden" style={{ ...EDGE, borderRadius: radius }}>
          {placeholder}
        </View>
      )}
      <CachedImage
        {...image}
        onLoad={(loaded) => setNatural(replaced(loaded))}
        style={
          size ? { ...size, ...EDGE, borderRadius: radius } : { width: '100%', height: '100%', opacity: 0 }
        }
      />
    </View>
  )
}
