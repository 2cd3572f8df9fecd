import type { Credentials } from '#app/core/http-authentication.ts'

const SEARCH_TERMS = '{searchTerms}'
const NAMED_ENTITIES = [
  ['&nbsp;', ' '],
  ['&amp;', '&'],
  ['&lt;', '<'],
  ['&gt;', '>'],
  ['&quot;', '"'],
] as const

/** Many servers escape titles and links twice, so entities remain after the XML has been read. */
export function decodeEntities(text: string): string {
  if (!text.includes('&')) return text
  return NAMED_ENTITIES.reduce(
    (rest, [entity, character]) => rest.replaceAll(entity, character),
    text,
  ).replace(/&#(\d+|x[\da-fA-F]+);/g, (reference, digits: string) => {
    const codePoint = Number(`0${digits}`)
    return codePoint <= 0x10ffff ? String.fromCodePoint(codePoint) : reference
  })
}

export function resolveUrl(href: string, baseUrl: string): string {
  const decoded = decodeEntities(href)
  return decoded && (URL.parse(decoded, baseUrl)?.href ?? decoded)
}

export const isSearchTemplate = (href: string): boolean => href.includes(SEARCH_TERMS)

/** Resolving would percent-encode the braces of the parameter. */
export function resolveSearchTemplate(template: string, baseUrl: string): string {
  if (/^https?:\/\//i.test(template)) return decodeEntities(template)
  const marker = '__SEARCH_TERMS__'
  return resolveUrl(template.replace(SEARCH_TERMS, marker), baseUrl).replace(marker, SEARCH_TERMS)
}

export const buildSearchUrl = (template: string, terms: string): string =>
  template.replace(SEARCH_TERMS, encodeURIComponent(terms))

/** A login belongs to the origin of the catalog it was given for: a feed may link anywhere. */
export function loginFor(
  url: string,
  catalogUrl: string,
  login: Credentials | null | undefined,
): Credentials | undefined {
  const origin = URL.parse(url)?.origin
  return login && origin && origin === URL.parse(catalogUrl)?.origin ? login : undefined
}
