import { renderGlyph, type GlyphImage } from '#app/platform/display/glyph-image.ts'
import { ANDROID_SYMBOL_FONT, ANDROID_SYMBOL_FONT_FILLED, androidSymbolGlyph } from './symbols.ts'

/** Returns the icons for a native tab bar. Each is rendered once; one that can't be rendered is null. */
export function symbolImages(font: string, render = renderGlyph) {
  const images = new Map<string, Promise<GlyphImage | null>>()
  return {
    getImageSource(name: string, size: number, color: string) {
      const key = `${name}:${size}:${color}`
      const drawn =
        images.get(key) ?? render(androidSymbolGlyph(name), { font, size, color }).catch(() => null)
      images.set(key, drawn)
      return drawn
    },
  }
}
export const androidOutlineSymbols = symbolImages(ANDROID_SYMBOL_FONT)
export const androidFilledSymbols = symbolImages(ANDROID_SYMBOL_FONT_FILLED)
