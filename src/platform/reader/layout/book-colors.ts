import { contrast } from '#app/lib/theme/legible-text.ts'
import { elementsWith } from './page-fitting.ts'

/** Below this contrast, letters can hardly be seen. Greys that a book chose for small print have more. */
const LEAST_CONTRAST = 2

/** Returns a computed colour as #rrggbb, or null if something behind it can be seen through it. */
function toHex(color: string): string | null {
  const [red, green, blue, opacity = 1] = (/^rgba?\((.*)\)$/.exec(color)?.[1] ?? '')
    .split(/[\s,/]+/)
    .map(Number)
  if (blue === undefined || opacity < 0.5) return null
  return `#${[red!, green!, blue].map((part) => Math.round(part).toString(16).padStart(2, '0')).join('')}`
}

/**
 * The page has the background that the user chose, and not the book's own. Letters that the book made for another one, such
 * as white ones for a black page, get the user's colour. Boxes with a background of their own stay as they are.
 */
export function keepLettersVisible(doc: Document, background: string): void {
  for (const name of ['lectern-recolored', 'lectern-own-color'])
    for (const element of doc.querySelectorAll(`.${name}`)) element.classList.remove(name)
  const view = doc.defaultView!
  const colored = elementsWith(doc, ['color'], '[style*="color"], font[color], body[text]')
  const boxes = () =>
    elementsWith(doc, ['background', 'background-color'], '[style*="background"], [bgcolor]')
  const behind = (element: Element): string => {
    for (let around: Element | null = element; around && around !== doc.body; around = around.parentElement) {
      const own = toHex(view.getComputedStyle(around).backgroundColor)
      if (own) return own
    }
    return background
  }
  const lost = [...colored].filter((element) => {
    const color = element !== doc.documentElement && toHex(view.getComputedStyle(element).color)
    return color && contrast(color, background) < LEAST_CONTRAST && behind(element) === background
  })
  if (!lost.length) return
  const kept = [...boxes()]
    .filter((box) => doc.body.contains(box) && box !== doc.body)
    .map((box) => [box, view.getComputedStyle(box)] as const)
    .filter(([, style]) => toHex(style.backgroundColor))
    .map(([box, { color }]) => [box, color] as const)
  for (const element of lost) element.classList.add('lectern-recolored')
  for (const [box, color] of kept) {
    box.style.setProperty('--own-color', color)
    box.classList.add('lectern-own-color')
  }
}
