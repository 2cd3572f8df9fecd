import { View, type StyleProp, type ViewStyle } from 'react-native'
import { cn } from '#app/ui/theme/variants.ts'
import { CachedImage } from './cached-image.tsx'
import { CoverPlaceholder } from './cover-placeholder.tsx'
import { GeneratedCover } from './generated-cover.tsx'
import { WholeImage } from './whole-image.tsx'

/** The ebook's cover, or the square one of the audiobook. */
export type CoverKind = 'ebook' | 'audio'

/** The cover of an audiobook is never cropped, except as a background. */
const coverContentFit = (kind: CoverKind, isBlurred: boolean) =>
  kind === 'audio' && !isBlurred ? 'contain' : 'cover'

type Props = {
  kind: CoverKind
  picture: { uri: string; headers?: Record<string, string> } | null
  /** Whether a picture may still be loading. If not, a cover is generated. */
  isPending?: boolean
  hasReadaloud?: boolean
  title: string
  author?: string
  showText?: boolean
  /** Shows the whole picture, with rounded corners. */
  fitWhole?: boolean
  radius?: number
  /** Blurs the picture for a background, which fills its container. */
  blurRadius?: number
  onError?: () => void
  style?: StyleProp<ViewStyle>
}

/** A book's cover, or its placeholder. */
export function CoverView({
  kind,
  picture,
  isPending = false,
  hasReadaloud = false,
  title,
  author,
  showText,
  fitWhole = false,
  radius = 0,
  blurRadius,
  onError,
  style,
}: Props) {
  const isBackdrop = blurRadius !== undefined
  const type = kind === 'audio' ? 'audiobook' : hasReadaloud ? 'readaloud' : 'ebook'
  const placeholder = !isBackdrop && (
    <CoverPlaceholder type={type} title={title} author={author} showText={showText} />
  )
  const image = { ...picture!, blurRadius, onError }
  if (picture && fitWhole)
    // Lists reuse their cells, and the shape belongs to one picture
    return <WholeImage key={picture.uri} {...image} radius={radius} placeholder={placeholder} style={style} />

  const fit = coverContentFit(kind, isBackdrop)
  // A blurred picture is pale at its edges, which are moved outside
  const edge = -2 * (blurRadius ?? 0)
  return (
    <View
      className={cn('w-full overflow-hidden', fit === 'contain' ? 'aspect-square' : 'h-full')}
      style={[fitWhole && { borderRadius: radius }, style]}
    >
      {picture ? (
        <CachedImage
          {...image}
          fit={fit}
          placeholder={placeholder}
          style={{ position: 'absolute', top: edge, right: edge, bottom: edge, left: edge }}
        />
      ) : isPending ? (
        placeholder
      ) : (
        <GeneratedCover title={title} author={author} showText={showText} />
      )}
    </View>
  )
}
