import { fileAddress } from '#app/platform/device.ts'

export type CustomFont = { name: string; filename: string; type?: string; uri: string }

/** The four that come with the app, each with its rules in a file of its own name. */
const packaged = new Set(['Literata', 'Rozove', 'Ravurozur', 'OpenDyslexic'])
/** In place of a typeface's name: those that the book asks for. */
export const booksOwn = "Book's own"
const loaded = new Map<string, Promise<string>>()

/** Nearly every book needs the upright Latin letters. What the rules themselves hold is there at the first layout. */
const inText = /font-style: normal[^]*U\+0000-00FF/
async function dataAddress(address: string): Promise<string> {
  const bytes = new Uint8Array(await (await fetch(address)).arrayBuffer())
  return `data:font/woff2;base64,${bytes.toBase64()}`
}

async function packagedRules(name: string): Promise<string> {
  const answer = await fetch(`/fonts/${name}.css`)
  if (!answer.ok) throw new Error(`The typeface ${name} is missing: ${answer.status}`)
  const faces = (await answer.text()).split(/(?=@font-face)/)
  const complete = await Promise.all(
    faces.map(async (face) => {
      const address = /url\((.*?)\)/.exec(face)?.[1]
      if (!address) return face
      const near = inText.test(face) ? await dataAddress(address) : location.origin + address
      return face.replace(address, near)
    }),
  )
  return complete.join('')
}
/** As an address inside this page: the one on the device names a key that no book may see. */
async function customRules({ name, uri }: CustomFont): Promise<string> {
  const answer = await fetch(fileAddress(uri))
  if (!answer.ok) throw new Error(`The font ${name} could not be read: ${answer.status}`)
  const address = URL.createObjectURL(await answer.blob())
  return `@font-face { font-family: ${JSON.stringify(name)}; src: url("${address}"); font-display: block }`
}

/** The rules that make a typeface known to a chapter. For a font that is gone, and where a book asks for none, it's Literata. */
export function typefaceRules(wanted: string, customFonts: CustomFont[]): Promise<string> {
  const custom = customFonts.find((font) => font.name === wanted)
  const name = packaged.has(wanted) ? wanted : 'Literata'
  const key = custom?.uri ?? name
  let rules = loaded.get(key)
  if (!rules) {
    rules = (custom ? customRules(custom) : packagedRules(name)).catch((error: Error) => {
      console.warn(error.message)
      loaded.delete(key)
      return ''
    })
    loaded.set(key, rules)
  }
  return rules
}
export const isPackaged = (name: string) => packaged.has(name)

/** How far each reaches above and below the line that its letters stand on, as parts of their size. */
const extents: Record<string, [above: number, below: number]> = {
  Literata: [1.177, 0.308],
  Rozove: [1.036, 0.335],
  Ravurozur: [1.024, 0.4],
  OpenDyslexic: [1.3, 0.52],
}
/**
 * A mark behind words is as high as their typeface says. Where that isn't exactly how far lines stand apart, stripes run
 * through marks of several lines. Lines that stand far apart have marks of their own.
 */
export function fitToLines(rules: string, wanted: string, { size, line }: { size: number; line: number }) {
  const [above, below] = extents[wanted] ?? extents.Literata!
  if (line > size * (above + below) * 1.15) return rules
  const under = Math.round((line - (above - below) * size) / 2)
  const part = (pixels: number) => `${((100 * pixels) / size).toFixed(3)}%`
  const fitted = `ascent-override: ${part(line - under)}; descent-override: ${part(under)};`
  return rules.replaceAll('@font-face {', `@font-face { ${fitted}`)
}
