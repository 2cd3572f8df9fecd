import { decodeUriOrKeep } from '#app/lib/addresses/decode-uri.ts'

/** Normalises a path for comparison, as books get letter case and accents wrong. */
export const forgiving = (path: string) => path.normalize('NFC').toLowerCase()

/** The file that an href names, without the place in it. */
export const withoutFragment = <Href extends string | undefined>(href: Href): Href =>
  href?.split('#', 1)[0] as Href

/** Within an ebook's folder: the audio that this device generates from its text. */
export const GENERATED_AUDIO = 'lectern-narration/'

export type LinkTarget = { href: string; fragment?: string }

/** Resolves a link in the file `from` to a path from the book's folder, never above it. Null outside the book. */
export function followLink(from: string, link: string): LinkTarget | null {
  if (/^\s*([a-z][\w+.-]*:|[\\/]{2})/i.test(link)) return null
  const [path = '', ...rest] = link.trim().split('#')
  const fragment = rest.length ? decodeUriOrKeep(rest.join('#')) : undefined
  const place = path.split('?')[0]!
  if (!place) return { href: from, fragment }
  const steps = place.startsWith('/') ? [] : from.split('/').slice(0, -1)
  for (const step of decodeUriOrKeep(place).replaceAll('\\', '/').split('/'))
    if (step === '..') steps.pop()
    else if (step && step !== '.') steps.push(step)
  return { href: steps.join('/'), fragment }
}

const paths = new Map<string, string>()
/** The href's normalised, percent-encoded path from "/", without query and fragment. Memoised: chapter lookups are hot. */
export function extractPath(href: string): string {
  let path = paths.get(href)
  if (path === undefined) {
    path = new URL(href, 'http://publication.invalid/').pathname
    paths.set(href, path)
  }
  return path
}
export const isSameChapter = (a: string, b: string): boolean => extractPath(a) === extractPath(b)
