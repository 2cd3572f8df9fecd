export type ImageViewProps = {
  /** One that the page can load. */
  address: string
  /** "cover" fills the box, "contain" shows all of the picture. */
  fit?: 'cover' | 'contain'
  blurRadius?: number
  /** With the picture's own size. */
  onLoad?: (size: { width: number; height: number }) => void
  onError: () => void
}

/** A picture that fills its box. What it shows is told beside it. */
export const ImageView = ({ address, fit = 'cover', blurRadius, onLoad, onError }: ImageViewProps) => (
  <img
    // another picture is another element: this one must not show until the new one has loaded
    key={address}
    src={address}
    alt=""
    draggable={false}
    onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) =>
      onLoad?.({ width, height })
    }
    onError={({ currentTarget }) => {
      // or the browser's sign of a broken picture would show until the caller has taken this one away
      currentTarget.style.visibility = 'hidden'
      onError()
    }}
    style={{
      display: 'block',
      width: '100%',
      height: '100%',
      objectFit: fit,
      filter: blurRadius ? `blur(${blurRadius}px)` : undefined,
    }}
  />
)
