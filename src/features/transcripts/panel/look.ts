import { useColorTheme } from '#app/ui/theme/color-theme.ts'

const TRANSCRIPT_PALETTE = {
  light: {
    text: '#111113',
    textSoft: 'rgba(17,17,19,0.6)',
    grabber: 'rgba(0,0,0,0.22)',
    chip: 'rgba(0,0,0,0.08)',
    glow: 'rgba(17,17,19,0.35)',
    shade: 'rgba(250,250,252,0.55)',
    solidShade: 'rgba(242,242,247,0.94)',
    ground: '#f2f2f7',
  },
  dark: {
    text: '#ffffff',
    textSoft: 'rgba(255,255,255,0.6)',
    grabber: 'rgba(255,255,255,0.45)',
    chip: 'rgba(255,255,255,0.18)',
    glow: 'rgba(255,255,255,0.55)',
    shade: 'rgba(0,0,0,0.28)',
    solidShade: 'rgba(18,18,20,0.92)',
    ground: '#121214',
  },
}
export const useTranscriptPalette = () => TRANSCRIPT_PALETTE[useColorTheme().dark ? 'dark' : 'light']

/** Lines that are further than this from the spoken one all look the same. */
export const LYRIC_FAR_LINES = 6

/**
 * `distance` is the number of lines from the spoken one, negative for earlier lines, and null while none is spoken.
 * `soften` is the radius of a glow.
 */
export function lyricLineLook(distance: number | null, reduceTransparency: boolean) {
  if (distance === 0) return { opacity: 1, scale: 1, soften: 0 }
  const away = Math.abs(distance ?? 2)
  const step = (distance ?? 0) < 0 ? 0.13 : 0.1
  return {
    opacity: Math.max(reduceTransparency ? 0.45 : 0.16, 0.5 - step * (away - 1)),
    scale: 0.94,
    soften: reduceTransparency ? 0 : Math.min(9, 1.5 + 1.75 * away),
  }
}
