import { partition } from 'es-toolkit/array'
import type { AcquisitionRel } from './relations.ts'

export type FileLink = { type: string; href: string; rel?: AcquisitionRel }
export type OpdsFormat = 'ebook' | 'audiobook'

export const isKepubLink = ({ type, href }: FileLink): boolean =>
  /kepub|kobo/i.test(type) || /[./]kepub(\.epub)?([/?#]|$)/i.test(href)

/** Returns whether the link leads to a shop, whatever its file type. */
export const isForSale = ({ rel }: FileLink): boolean => rel === 'buy' || rel === 'subscribe'

/** Returns whether the link's file is the book. A shop also links to its own page, and to a free sample. */
const isWholeBook = (link: FileLink): boolean => !isForSale(link) && link.rel !== 'sample'

/** Returns whether the app can download and open the link's file. Streamed and protected audiobooks have other types. */
export function isSupportedAcquisition(link: FileLink): boolean {
  if (!isWholeBook(link)) return false
  if (/epub|audiobook\+zip/i.test(link.type) || isKepubLink(link)) return true
  const isUntyped = !link.type || /octet-stream|application\/zip/i.test(link.type)
  return isUntyped && /^[^?#]*\.epub([?#]|$)/i.test(link.href)
}

export const opdsFormatFromMime = (type: string): OpdsFormat =>
  type.includes('audiobook') ? 'audiobook' : 'ebook'

const LABELS: [type: RegExp, label: string][] = [
  [/epub/, 'EPUB'],
  [/pdf/, 'PDF'],
  [/audiobook\+zip/, 'Audiobook'],
  [/audiobook\+lcp/, 'protected audiobook'],
  [/audiobook/, 'streamed audiobook'],
  [/mobi/, 'MOBI'],
  [/cbz|comicbook\+zip/, 'CBZ'],
  [/cbr|comicbook-rar/, 'CBR'],
  [/^audio\/(mpeg|mp3)/, 'MP3'],
  [/^audio\/(mp4|x-m4[ab])/, 'M4B'],
]
export const formatLabel = (link: FileLink): string =>
  isKepubLink(link) ? 'KEPUB' : (LABELS.find(([type]) => type.test(link.type))?.[1] ?? link.type)

const labelsOf = (links: readonly FileLink[]) => [...new Set(links.map(formatLabel))]

/** Returns a note about the links that the app can't download, or undefined when there are none. */
export function otherFormatsNote(links: readonly FileLink[]): string | undefined {
  if (links.length && links.every(({ rel }) => rel === 'sample'))
    return 'This catalog has only a sample of the book.'
  const rest = links.filter((link) => isWholeBook(link) && !isSupportedAcquisition(link))
  const [recordings, unreadable] = partition(rest, ({ type }) => type.startsWith('audio/'))
  const notes: string[] = []
  if (unreadable.length)
    notes.push(
      links.some(isSupportedAcquisition)
        ? `Also available as ${labelsOf(unreadable).join(', ')}, which Lectern Voduro can't open yet.`
        : `Lectern Voduro can't open ${labelsOf(unreadable).join(' or ')} files yet.`,
    )
  if (recordings.length)
    notes.push(
      `To listen to the ${labelsOf(recordings).join(' or ')}, download it in a browser and import the file.`,
    )
  return notes.join(' ') || undefined
}
