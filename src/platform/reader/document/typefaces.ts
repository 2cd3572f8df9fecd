import { fileAddress } from '#app/platform/bridge/device.ts'

export type CustomFont = { name: string; filename: string; type?: string; uri: string }

/** The typefaces of the app. Each has a style sheet with its name in `public/fonts/`. */
const packaged = new Set(['Literata', 'Rozove', 'Ravurozur', 'OpenDyslexic'])
/** The setting that uses the book's own typefaces. */
export const booksOwn = "Book's own"

/**
 * A typeface as chapters use it. The fonts in `faces` are loaded once, before the first layout. `rules` is a style sheet
 * for the others, which the browser loads when a chapter has letters for them. `isCustom`: it is a font of the user's.
 */
export type Typeface = { faces: FontFace[]; rules: string; isCustom?: boolean }
const loaded = new Map<string, Promise<Typeface>>()

async function bytesOf(address: string, name: string): Promise<ArrayBuffer> {
  const answer = await fetch(address)
  if (!answer.ok) throw new Error(`The font ${name} could not be read: ${answer.status}`)
  return answer.arrayBuffer()
}
/** Nearly every book needs the Latin letters, upright and italic. */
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
/** Loaded here and not by a style sheet, because the file's address contains a key that books may not see. */
const customTypeface = async ({ name, uri }: CustomFont): Promise<Typeface> => ({
  faces: [new FontFace(name, await bytesOf(fileAddress(uri), name))],
  rules: '',
  isCustom: true,
})

/** Falls back to Literata for an unknown typeface, for one whose file is missing, and for the book's own. */
export function typefaceOf(wanted: string, customFonts: CustomFont[]): Promise<Typeface> {
  const custom = customFonts.find((font) => font.name === wanted)
  const name = packaged.has(wanted) ? wanted : 'Literata'
  const key = custom?.uri ?? name
  const loading =
    loaded.get(key) ??
    (custom ? customTypeface(custom) : packagedTypeface(name)).catch((error: Error) => {
      console.warn(error.message)
      loaded.delete(key)
      return custom ? typefaceOf('Literata', []) : { faces: [], rules: '' }
    })
  loaded.set(key, loading)
  return loading
}
/** Call this when there is another font in a file, as after the user has deleted one and added another of its name. */
export const forgetTypeface = (uri: string): void => void loaded.delete(uri)
/** Makes the packaged typefaces known to the app's own page as well. The browser loads those that it needs. */
export function addTypefacesToApp(): void {
  for (const name of packaged) {
    const address = `/fonts/${name}.css`
    if (document.head.querySelector(`link[href="${address}"]`)) continue
    const sheet = document.createElement('link')
    sheet.rel = 'stylesheet'
    sheet.href = address
    document.head.append(sheet)
  }
}

/** How far the letters of each typeface reach above and below the baseline, as parts of the font size. */
const extents: Record<string, [above: number, below: number]> = {
  Literata: [1.177, 0.308],
  Rozove: [1.036, 0.335],
  Ravurozur: [1.024, 0.4],
  OpenDyslexic: [1.3, 0.52],
}
/** Font size and line height, in pixels. */
export type Lines = { size: number; line: number }
function extentFor(wanted: string, { size, line }: Lines): [above: string, below: string] {
  const [above, below] = extents[wanted === booksOwn ? 'Literata' : wanted] ?? [0, 0]
  if (line > size * (above + below) * 1.15) return ['normal', 'normal']
  const under = Math.round((line - (above - below) * size) / 2)
  const part = (pixels: number) => `${Number(((100 * pixels) / size).toFixed(3))}%`
  return [part(line - under), part(under)]
}
/**
 * Makes a typeface as high as the lines, so that a highlight over several lines has no stripes. Lines that are far apart
 * keep a highlight of their own. Changes the `faces` themselves, which a page notices once they are added to it again,
 * and returns the changed rules.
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
