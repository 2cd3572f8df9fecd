import {
  appTokensFromScheme,
  type ColorScheme,
  materialCssVariables,
  mixHex,
  parseHex,
} from './color-scheme.ts'

/** The least contrast at which small text reads well. */
const ENOUGH = 4.5

export function luminance(color: string) {
  const [red, green, blue] = parseHex(color)!.map((channel) => {
    const part = channel / 255
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!
}

const ratio = (a: number, b: number) => (Math.max(a, b) + 0.05) / (Math.min(a, b) + 0.05)
/** From 1, the same brightness, to 21, black on white. */
export const contrast = (a: string, b: string) => ratio(luminance(a), luminance(b))

/** The colour nearest to `color` that can be read on every one of the surfaces. */
export function legible(color: string, surfaces: string[]) {
  const lights = surfaces.map(luminance)
  const least = (text: string) => {
    const light = luminance(text)
    return Math.min(...lights.map((surface) => ratio(light, surface)))
  }
  const end = least('#000000') > least('#ffffff') ? '#000000' : '#ffffff'
  for (let step = 0; step < 20; step++) {
    const text = mixHex(color, end, step / 20)
    if (least(text) >= ENOUGH) return text
  }
  return end
}

/**
 * What the `text-…` classes take in place of the scheme's own colours: many accents are too bright to be read
 * on white, or to carry white text.
 */
export function legibleTextVariables(scheme: ColorScheme) {
  const surfaces = [
    scheme.surface,
    scheme.surfaceContainerLow,
    scheme.surfaceContainer,
    scheme.surfaceContainerHigh,
  ]
  const accent = legible(scheme.primary, surfaces)
  const onError =
    contrast('#ffffff', scheme.error) < ENOUGH ? mixHex(scheme.error, '#000000', 0.7) : '#ffffff'
  return {
    '--text-color-primary': accent,
    '--text-color-link': accent,
    '--text-color-primary-foreground': legible(scheme.onPrimary, [scheme.primary]),
    '--text-color-badge-foreground': legible(scheme.onPrimaryContainer, [scheme.primaryContainer]),
    '--text-color-muted-foreground': legible(scheme.onSurfaceVariant, surfaces),
    '--text-color-destructive': legible(scheme.error, surfaces),
    '--text-color-destructive-foreground': legible(onError, [scheme.error]),
  }
}

/** All colours that classes use. */
export const colorVariables = (scheme: ColorScheme) => ({
  ...appTokensFromScheme(scheme),
  ...materialCssVariables(scheme),
  ...legibleTextVariables(scheme),
})
