import { View } from 'react-native'
import { Path, Rect } from 'react-native-svg'
import { LineDrawing, ReadaloudIcon } from '#app/ui/icons/readaloud-icon.tsx'
import { CoverWords } from './cover-words.tsx'

export type CoverType = 'ebook' | 'readaloud' | 'audiobook'

const BAR_HEIGHTS = [10, 18, 28, 16, 34, 22, 40, 26, 30, 14, 24, 12]
const BAR_WIDTH = 100 / 24
/** Rounded bars above the bottom edge, as one path. */
const waveform = (scale: number, left: number, step: number) =>
  BAR_HEIGHTS.map((height, bar) => {
    const radius = BAR_WIDTH / 2
    const side = height * scale - 2 * radius
    const arc = `a${radius} ${radius} 0 0 1`
    return `M${left + bar * step * BAR_WIDTH} ${96 - radius}v${-side}${arc} ${BAR_WIDTH} 0v${side}${arc} ${-BAR_WIDTH} 0`
  }).join('')
const waveforms = { ebook: '', readaloud: waveform(0.45, 14, 1.7), audiobook: waveform(0.6, 4, 2) }

const glyphs = {
  ebook: <Path d="M19 17.2H7a1.9 1.9 0 0 0 0 3.8h12V3H7a1.9 1.9 0 0 0-1.9 1.9v14.2M9 7.5h6" />,
  audiobook: (
    <>
      <Path d="M4 15v-3a8 8 0 0 1 16 0v3" />
      <Rect x={4} y={13.5} width={4} height={6.5} rx={1.6} />
      <Rect x={16} y={13.5} width={4} height={6.5} rx={1.6} />
    </>
  ),
}
/** The area without the spine and the waveform. */
const contentArea = {
  ebook: { left: '11.5%', bottom: 0 },
  readaloud: { left: '11.5%', bottom: '22%' },
  audiobook: { left: 0, bottom: '28%' },
} as const

/** The placeholder for a cover that is loading or missing. */
export const CoverPlaceholder = ({
  type,
  title,
  author,
  showText = true,
}: {
  type: CoverType
  title?: string
  author?: string
  showText?: boolean
}) => (
  <View aria-hidden pointerEvents="none" className="bg-secondary absolute inset-0">
    <LineDrawing
      width="100%"
      height="100%"
      viewBox="0 0 100 100"
      preserveAspectRatio="none"
      className="text-muted-foreground absolute inset-0"
      fill="currentColor"
    >
      {type !== 'audiobook' && <Rect width={9} height={100} opacity={0.18} />}
      {type !== 'audiobook' && <Rect x={11.1} width={0.8} height={100} opacity={0.25} />}
      {type !== 'ebook' && <Path d={waveforms[type]} opacity={0.16} />}
    </LineDrawing>
    <CoverWords
      className="absolute top-0 right-0 px-[7%] py-3"
      style={contentArea[type]}
      title={showText ? title : undefined}
      titleClassName="text-foreground/70"
      author={author}
      authorClassName="text-muted-foreground"
    >
      {type === 'readaloud' ? (
        <ReadaloudIcon size={30} className="text-muted-foreground opacity-70" />
      ) : (
        <LineDrawing
          width={30}
          height={30}
          viewBox="0 0 24 24"
          className="text-muted-foreground opacity-70"
          fill="none"
          stroke="currentColor"
          strokeWidth={1.6}
          strokeLinecap="round"
          strokeLinejoin="round"
        >
          {glyphs[type]}
        </LineDrawing>
      )}
    </CoverWords>
  </View>
)
