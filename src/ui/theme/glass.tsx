import { StyleSheet, View, type ViewProps } from 'react-native'
import { parseHex } from '#app/lib/theme/color-scheme.ts'
import { IS_ANDROID } from '#app/platform/system.ts'
import { sharedValue } from '#app/ui/hooks/shared-value.ts'
import { useColorTheme } from './color-theme.ts'
import { cn } from './variants.ts'

/**
 * What a surface is used for: a card on the page, a raised card, one that floats over content, a bar, or a recessed
 * area.
 */
export type GlassTone = 'base' | 'raised' | 'floating' | 'glass' | 'inset'

export const GLASS_PANEL_RADIUS = 16

const reduceTransparency = sharedValue(false)
export const useReduceTransparencyEnabled = reduceTransparency.useValue
const asked = globalThis.matchMedia?.('(prefers-reduced-transparency: reduce)')
const follow = () => reduceTransparency.set(asked.matches)
if (asked) {
  follow()
  asked.addEventListener('change', follow)
}

/** Returns a hex colour with an alpha value, or `fallback` for any other text. */
export function toRgba(color: string, alpha: number, fallback: string) {
  const channels = parseHex(color)
  return channels ? `rgba(${channels.join(', ')}, ${alpha})` : fallback
}

type Mode = 'dark' | 'light'
type Tone = {
  /** The opacity of the surface, and its value when the user prefers reduced transparency. */
  opacity: Record<Mode, [usual: number, reduced: number]>
  border: Record<Mode, number>
  shadow: Record<Mode, number>
  shadowRadius: number
  shadowHeight: number
  blur: [usual: number, reduced: number]
}
const tones: Record<GlassTone, Tone> = {
  base: {
    opacity: { dark: [0.72, 0.9], light: [0.78, 0.92] },
    border: { dark: 0.3, light: 0.12 },
    shadow: { dark: 0.16, light: 0.08 },
    shadowRadius: 12,
    shadowHeight: 4,
    blur: [28, 12],
  },
  raised: {
    opacity: { dark: [0.78, 0.92], light: [0.84, 0.94] },
    border: { dark: 0.34, light: 0.16 },
    shadow: { dark: 0.19, light: 0.11 },
    shadowRadius: 16,
    shadowHeight: 6,
    blur: [34, 14],
  },
  floating: {
    opacity: { dark: [0.82, 0.94], light: [0.88, 0.96] },
    border: { dark: 0.4, light: 0.2 },
    shadow: { dark: 0.22, light: 0.14 },
    shadowRadius: 20,
    shadowHeight: 8,
    blur: [42, 16],
  },
  glass: {
    opacity: { dark: [0.18, 0.84], light: [0.2, 0.86] },
    border: { dark: 0.24, light: 0.11 },
    shadow: { dark: 0, light: 0 },
    shadowRadius: 0,
    shadowHeight: 0,
    blur: [54, 18],
  },
  inset: {
    opacity: { dark: [0.08, 0.9], light: [0.5, 0.92] },
    border: { dark: 0.12, light: 0.06 },
    shadow: { dark: 0, light: 0 },
    shadowRadius: 0,
    shadowHeight: 0,
    blur: [0, 0],
  },
}

export function useGlassSurfaceStyle(tone: GlassTone = 'base') {
  const { background, foreground, dark } = useColorTheme()
  const reduced = useReduceTransparencyEnabled()
  const { opacity, shadow, shadowRadius, shadowHeight, blur } = tones[tone]
  const mode = dark ? 'dark' : 'light'
  const which = reduced ? 1 : 0
  const surfaceStyle = {
    backgroundColor: toRgba(
      tone === 'inset' && !reduced ? '#ffffff' : background,
      opacity[mode][which],
      dark ? 'rgba(30, 30, 30, 0.78)' : 'rgba(255, 255, 255, 0.88)',
    ),
    shadowColor: dark ? '#000000' : foreground,
    shadowOpacity: shadow[mode],
    shadowRadius,
    shadowOffset: { width: 0, height: shadowHeight },
  }
  return {
    surfaceStyle,
    blurIntensity: blur[which],
    disableBlur: reduced || tone === 'inset',
  }
}

export function useGlassCardBorderStyle(tone: GlassTone = 'base') {
  const { foreground, dark } = useColorTheme()
  return {
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: toRgba(
      foreground,
      tones[tone].border[dark ? 'dark' : 'light'],
      dark ? 'rgba(255, 255, 255, 0.3)' : 'rgba(0, 0, 0, 0.12)',
    ),
  }
}

export type GlassCardProps = ViewProps & { tone?: GlassTone }

export const GlassCard = (props: GlassCardProps) =>
  IS_ANDROID ? <MaterialCard {...props} /> : <BlurredCard {...props} />

/** Returns whether the surface is over other content. Cards on the page have nothing behind them to blur. */
const floats = (tone: GlassTone) => tone === 'floating' || tone === 'glass'

function MaterialCard({ tone = 'base', className, style, ...rest }: GlassCardProps) {
  const low = tone === 'base' || tone === 'inset'
  return (
    <View
      {...rest}
      className={cn(
        'overflow-hidden rounded-2xl',
        low ? 'bg-m3-surface-container' : 'bg-m3-surface-container-high',
        // `elevation` doesn't work in the browser
        floats(tone) && 'web:shadow-md',
        className,
      )}
      style={[{ elevation: floats(tone) ? 3 : 0 }, style]}
    />
  )
}

/** High enough that text is readable on a surface over any content that it blurs. */
const OPACITY_ABOVE = 0.93
/** In dark mode, a card is lighter than the page, and a full border would look like a frame. */
const DARK_EDGE = 1 / 3

function BlurredCard({ tone = 'base', className, style, ...rest }: GlassCardProps) {
  const { background, foreground, popover: lighter, dark } = useColorTheme()
  const { surfaceStyle, blurIntensity, disableBlur } = useGlassSurfaceStyle(tone)
  const { borderWidth, borderColor } = useGlassCardBorderStyle(tone)
  const { backgroundColor, shadowColor, shadowOpacity, shadowRadius, shadowOffset } = surfaceStyle
  const { opacity, border } = tones[tone]
  // A raised card can lie over text, as a toast does, and wouldn't blur it
  const over = tone === 'base' ? opacity[dark ? 'dark' : 'light'][0] : floats(tone) ? OPACITY_ABOVE : 1
  const material = toRgba(dark ? lighter : background, disableBlur ? 1 : over, backgroundColor)
  const shadow = toRgba(shadowColor, shadowOpacity, 'transparent')
  return (
    <View
      {...rest}
      // The values are passed as variables, because a caller's class can't override a style
      className={cn(
        'overflow-hidden rounded-2xl border-(--glass-edge) bg-(--glass) shadow-(--glass-shadow)',
        className,
      )}
      style={[
        {
          '--glass': tone === 'inset' ? backgroundColor : material,
          '--glass-edge': dark ? toRgba(foreground, border.dark * DARK_EDGE, borderColor) : borderColor,
          '--glass-shadow': `0 ${shadowOffset.height}px ${shadowRadius}px ${shadow}`,
          borderWidth,
          backdropFilter: floats(tone) && !disableBlur ? `blur(${blurIntensity / 3}px)` : undefined,
        } as object,
        style,
      ]}
    />
  )
}

/** A pill, such as the mini player. */
export const GlassCardBar = ({ className, ...rest }: GlassCardProps) => (
  <GlassCard tone="glass" {...rest} className={cn('rounded-full', className)} />
)

/** How a button on such a surface reacts to a press. */
export const glassPress = 'active:scale-95 active:opacity-90'
