export type GlyphImage = { uri: string; width: number; height: number; scale: number }

/** Draws one character of a font that the page has into an image. */
export async function renderGlyph(
  glyph: string,
  { font, size, color }: { font: string; size: number; color: string },
): Promise<GlyphImage> {
  const style = `${size}px ${font}`
  await document.fonts.load(style, glyph)
  const scale = devicePixelRatio
  const canvas = new OffscreenCanvas(Math.ceil(size * scale), Math.ceil(size * scale))
  const draw = canvas.getContext('2d')!
  draw.scale(scale, scale)
  draw.font = style
  draw.fillStyle = color
  draw.textAlign = 'center'
  const { fontBoundingBoxAscent: above, fontBoundingBoxDescent: below } = draw.measureText(glyph)
  draw.fillText(glyph, size / 2, (size + above - below) / 2)
  return { uri: URL.createObjectURL(await canvas.convertToBlob()), width: size, height: size, scale }
}
