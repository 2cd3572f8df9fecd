export type ImageViewProps = {
  /** An address that the page can load. */
  address: string
  /** "cover" fills the box, "contain" shows all of the picture. */
  fit?: 'cover' | 'contain'
  blurRadius?: number
  /** Called with the picture's own size. */
  onLoad?: (size: { width: number; height: number }) => void
  onError: () => void
}

/** A picture that fills its box. It has no description of its own: the text beside it says what it shows. */
export const ImageView = ({ address, fit = 'cover', blurRadius, onLoad, onError }: ImageViewProps) => (
  <img
    // A new element for each picture, so that the old one isn't shown until the new one has loaded
    key={address}
    src={address}
    alt=""
    draggable={false}
    onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) =>
      onLoad?.({ width, height })
    }
    onError={({ currentTarget }) => {
      // Hides the browser's icon for broken pictures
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
