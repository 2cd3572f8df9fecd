import type { AcquisitionRel } from './relations.ts'

export type FileLink = { type: string; href: string; rel?: AcquisitionRel }
export type OpdsFormat = 'ebook' | 'audiobook'

export const isKepubLink = ({ type, href }: FileLink): boolean =>
  /kepub|kobo/i.test(type) || /[./]kepub(\.epub)?([/?#]|$)/i.test(href)

/** Returns whether the link leads to a shop, whatever its file type. */
export const isForSale = ({ rel }: FileLink): boolean => rel === 'buy' || rel === 'subscribe'

/** Returns whether the link's file is the book. A shop also links to its own page, and to a free sample. */
const isWholeBook = (link: FileLink): boolean => !isForSale(link) && link.rel !== 'sample'

/** Returns whether the app can download and open the link's file. */
export function isSupportedAcquisition(link: FileLink): boolean {
  if (!isWholeBook(link)) return false
  if (/epub|cbz|comicbook\+zip|audiobook/i.test(link.type) || isKepubLink(link)) return true
  const isUntyped = !link.type || /octet-stream|application\/zip/i.test(link.type)
  return isUntyped && /^[^?#]*\.(epub|cbz)([?#]|$)/i.test(link.href)
}

export const opdsFormatFromMime = (type: string): OpdsFormat =>
  type.includes('audiobook') ? 'audiobook' : 'ebook'

const LABELS: [type: RegExp, label: string][] = [
  [/epub/, 'EPUB'],
  [/pdf/, 'PDF'],
  [/audiobook/, 'Audiobook'],
  [/mobi/, 'MOBI'],
  [/cbz|comicbook\+zip/, 'CBZ'],
  [/cbr|comicbook-rar/, 'CBR'],
]
export const formatLabel = (link: FileLink): string =>
  isKepubLink(link) ? 'KEPUB' : (LABELS.find(([type]) => type.test(link.type))?.[1] ?? link.type)

/** Returns a note about the links that the app can't open, or undefined when there are none. */
export function otherFormatsNote(links: readonly FileLink[]): string | undefined {
  if (links.length && links.every(({ rel }) => rel === 'sample'))
    return 'This catalog has only a sample of the book.'
  const others = links.filter((link) => isWholeBook(link) && !isSupportedAcquisition(link))
  const labels = [...new Set(others.map(formatLabel))]
  if (!labels.length) return undefined
  return links.some(isSupportedAcquisition)
    ? `Also available as ${labels.join(', ')}, which Lectern Voduro can't open yet.`
    : `Lectern Voduro can't open ${labels.join(' or ')} files yet.`
}
