import { once } from 'es-toolkit/function'
import {
  Platform,
  StyleSheet,
  type StyleProp,
  type TextProps,
  type TextStyle,
  useWindowDimensions,
} from 'react-native'

const browserScale = once(() => parseFloat(getComputedStyle(document.documentElement).fontSize) / 16 || 1)

/**
 * The factor by which the user has enlarged texts, for the layout around them. It is measured once, by the size of the
 * browser's own text, so a new setting needs a reload.
 */
export function useFontScale(): number {
  const { fontScale } = useWindowDimensions()
  return Platform.OS === 'web' ? browserScale() : fontScale
}

/** Returns the browser's text size, which users can change in its settings, as far as this text follows it. */
export function textUnit({ allowFontScaling, maxFontSizeMultiplier: most }: TextProps) {
  if (allowFontScaling === false) return '16px'
  return most ? `min(1rem, ${16 * most}px)` : undefined
}

/**
 * Makes sizes follow the browser's text size. On a phone that happens automatically, but in the browser, numbers are
 * fixed pixels.
 */
export function followTextSize(style: StyleProp<TextStyle>) {
  const flat = StyleSheet.flatten(style)
  if (flat?.fontSize === undefined && flat?.lineHeight === undefined) return style
  const size = (points: unknown) =>
    typeof points === 'number' ? `calc(var(--text-unit, 1rem) * ${points / 16})` : points
  return { ...flat, fontSize: size(flat.fontSize), lineHeight: size(flat.lineHeight) } as TextStyle
}

export type FittingText = { element: HTMLElement; unit?: string; least?: number }

/**
 * Shrinks texts until they fit, each to at least `least` of its size. All are changed before any is measured, because a
 * change causes a layout before the next measurement.
 */
export function shrinkToFit(texts: readonly FittingText[]): void {
  let open = texts
  for (let scale = 1; open.length; scale -= 0.05) {
    for (const { element, unit = '1rem', least = 0.5 } of open)
      // A text that fits isn't changed
      if (scale < 1 || element.style.getPropertyValue('--text-unit').startsWith('calc('))
        element.style.setProperty(
          '--text-unit',
          scale < 1 ? `calc(${unit} * ${Math.max(least, scale)})` : unit,
        )
    open = open.filter(
      ({ element, least = 0.5 }) =>
        scale > least &&
        (element.scrollWidth > element.clientWidth || element.scrollHeight > element.clientHeight + 1),
    )
  }
}
