import { type ComponentProps, useState } from 'react'
import { StyleSheet, View, type ViewStyle } from 'react-native'
import { CachedImage } from './cached-image.tsx'

/** Separates a white cover from a white page, and a black one from a dark page. */
const EDGE = { borderWidth: StyleSheet.hairlineWidth, borderColor: '#80808040' }

/** The largest size with this ratio that fits into the container, in whole pixels. */
const fitInside = (ratio: number) =>
  ({
    width: `round(min(100cqw, 100cqh * ${ratio}), 1px)`,
    height: `round(min(100cqh, 100cqw / ${ratio}), 1px)`,
  }) as unknown as ViewStyle

/** Shows a whole picture, with rounded corners that follow the picture and not its box. */
export function WholeImage({
  radius,
  placeholder,
  style,
  ...image
}: ComponentProps<typeof CachedImage> & { radius: number }) {
  const [ratio, setRatio] = useState(0)
  const size = ratio ? fitInside(ratio) : { width: '100%' as const, height: '100%' as const }
  return (
    <View className="[container-type:size] size-full items-center justify-center" style={style}>
      <CachedImage
        {...image}
        fit="contain"
        placeholder={!ratio && placeholder}
        onLoad={({ width, height }) => setRatio(width && height && width / height)}
        style={{ ...size, ...EDGE, borderRadius: radius }}
      />
    </View>
  )
}
