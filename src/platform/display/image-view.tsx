import { useEffect, useEffectEvent, useRef } from 'react'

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

const fill = { display: 'block', position: 'relative', width: '100%', height: '100%' } as const

/** The radius in the pixels of the canvas, which is small and enlarged to the size of its box. */
const CANVAS_BLUR = 3

function drawBlurred(canvas: HTMLCanvasElement, image: HTMLImageElement, blurRadius: number) {
  const { naturalWidth: width, naturalHeight: height } = image
  const enlarged = Math.max(canvas.clientWidth / width, canvas.clientHeight / height) || 1
  const scale = Math.min(1, (enlarged * CANVAS_BLUR) / blurRadius)
  canvas.width = Math.ceil(width * scale)
  canvas.height = Math.ceil(height * scale)
  const context = canvas.getContext('2d')
  if (!context) return
  context.imageSmoothingQuality = 'high'
  const hasFilters = 'filter' in context
  // The wider the blur, the more it mixes the colours, which makes them dull
  if (hasFilters)
    context.filter = `blur(${(blurRadius * scale) / enlarged}px) saturate(${1 + blurRadius / 250})`
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  if (!hasFilters) blurByShifting(context)
}

/** For Safari, whose canvas has no filters. Mixes each pixel with those around it, about `CANVAS_BLUR` wide. */
function blurByShifting(context: CanvasRenderingContext2D) {
  context.globalAlpha = 0.5
  for (const by of [1, -1, 2, -2, 3, -3]) {
    context.drawImage(context.canvas, by, 0)
    context.drawImage(context.canvas, 0, by)
  }
}

/**
 * Blurs the picture once. A CSS filter would blur it again in every frame while a screen slides: in a large window
 * without a graphics card, that takes 400 ms a frame.
 */
function BlurredImage({ address, blurRadius, onError }: { blurRadius: number } & ImageViewProps) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const fail = useEffectEvent(onError)
  useEffect(() => {
    const image = new Image()
    image.addEventListener('load', () => canvas.current && drawBlurred(canvas.current, image, blurRadius))
    image.addEventListener('error', () => canvas.current && fail())
    image.src = address
  }, [address, blurRadius])
  return <canvas ref={canvas} style={{ ...fill, objectFit: 'cover' }} />
}

/** A picture that fills its box. It has no description of its own: the text beside it says what it shows. */
export function ImageView(props: ImageViewProps) {
  const { address, fit = 'cover', blurRadius, onLoad, onError } = props
  if (blurRadius) return <BlurredImage key={address} {...props} blurRadius={blurRadius} />
  return (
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
      style={{ ...fill, objectFit: fit }}
    />
  )
}
