import { fileAddress } from '#app/platform/bridge/device.ts'

export type CustomFont = { name: string; filename: string; type?: string; uri: string }

/** The four that come with the app, each with its rules in a file of its own name. */
const packaged = new Set(['Literata', 'Rozove', 'Ravurozur', 'OpenDyslexic'])
/** In place of a typeface's name: those that the book asks for. */
export const booksOwn = "Book's own"

/**
 * How a typeface gets into a chapter. `faces` are there from its first layout on, and read only once for all chapters; the
 * rest comes by `rules`, when a chapter has letters for it.
 */
export type Typeface = { faces: FontFace[]; rules: string }
const loaded = new Map<string, Promise<Typeface>>()

async function bytesOf(address: string, name: string): Promise<ArrayBuffer> {
  const answer = await fetch(address)
  if (!answer.ok) throw new Error(`The font ${name} could not be read: ${answer.status}`)
  return answer.arrayBuffer()
}
/** Nearly every book needs the Latin letters, sooner or later the slanted ones too. */
const isLatin = (range?: string) => !range || range.includes('U+0000-00FF')
async function packagedTypeface(name: string): Promise<Typeface> {
  const answer = await fetch(`/fonts/${name}.css`)
  if (!answer.ok) throw new Error(`The typeface ${name} is missing: ${answer.status}`)
  const faces: Promise<FontFace>[] = []
  let rules = ''
  for (const rule of (await answer.text()).split(/(?=@font-face)/)) {
    const value = (property: string) => new RegExp(`${property}:\\s*([^;]+);`).exec(rule)?.[1]
    const address = /url\((.*?)\)/.exec(rule)?.[1]
    const unicodeRange = value('unicode-range')
    if (!address) continue
    if (isLatin(unicodeRange))
      faces.push(
        bytesOf(address, name).then(
          (bytes) =>
            new FontFace(name, bytes, {
              style: value('font-style'),
              weight: value('font-weight'),
              unicodeRange,
            }),
        ),
      )
    else rules += rule.replace(address, location.origin + address)
  }
  return { faces: await Promise.all(faces), rules }
}
/** Its address on the device names a key that no book may see. */
const customTypeface = async ({ name, uri }: CustomFont): Promise<Typeface> => ({
  faces: [new FontFace(name, await bytesOf(fileAddress(uri), name))],
  rules: '',
})

/** For a font that is gone, and where a book asks for none, it's Literata. */
export function typefaceOf(wanted: string, customFonts: CustomFont[]): Promise<Typeface> {
  const custom = customFonts.find((font) => font.name === wanted)
  const name = packaged.has(wanted) ? wanted : 'Literata'
  const key = custom?.uri ?? name
  const loading =
    loaded.get(key) ??
    (custom ? customTypeface(custom) : packagedTypeface(name)).catch((error: Error) => {
      console.warn(error.message)
      loaded.delete(key)
      return { faces: [], rules: '' }
    })
  loaded.set(key, loading)
  return loading
}
export const isPackaged = (name: string) => packaged.has(name)

/** How far each reaches above and below the line that its letters stand on, as parts of their size. */
const extents: Record<string, [above: number, below: number]> = {
  Literata: [1.177, 0.308],
  Rozove: [1.036, 0.335],
  Ravurozur: [1.024, 0.4],
  OpenDyslexic: [1.3, 0.52],
}
/** The size of letters, and how far their lines stand apart. */
export type Lines = { size: number; line: number }
function extentFor(wanted: string, { size, line }: Lines): [above: string, below: string] {
  const [above, below] = extents[wanted === booksOwn ? 'Literata' : wanted] ?? [0, 0]
  if (line > size * (above + below) * 1.15) return ['normal', 'normal']
  const under = Math.round((line - (above - below) * size) / 2)
  const part = (pixels: number) => `${Number(((100 * pixels) / size).toFixed(3))}%`
  return [part(line - under), part(under)]
}
/**
 * A mark behind words is as high as their typeface says. Where that isn't exactly how far lines stand apart, stripes run
 * through marks of several lines. Lines that stand far apart have marks of their own. Gives the rules for it; the faces
 * are changed themselves, which a page sees once they are added to it anew.
 */
export function fitToLines({ faces, rules }: Typeface, wanted: string, lines: Lines): string {
  const [above, below] = extentFor(wanted, lines)
  for (const face of faces) {
    if (face.ascentOverride !== above) face.ascentOverride = above
    if (face.descentOverride !== below) face.descentOverride = below
  }
  return rules.replaceAll(
    '@font-face {',
    `@font-face { ascent-override: ${above}; descent-override: ${below};`,
  )
}
