import type { Credentials } from '#app/core/http-authentication.ts'
import { decodeTwiceEscaped } from '#app/lib/markup.ts'

export function resolveUrl(href: string, baseUrl: string): string {
  const decoded = decodeTwiceEscaped(href)
  return decoded && (URL.parse(decoded, baseUrl)?.href ?? decoded)
}

export const isSearchTemplate = (href: string): boolean => /\{searchTerms\??\}/.test(href)

/** Resolves a template. Braces in the path would be percent-encoded, but are part of the template. */
export const resolveSearchTemplate = (template: string, baseUrl: string): string =>
  resolveUrl(template, baseUrl).replace(/%7B([\w:]+\??)%7D/gi, '{$1}')

const SEARCH_DEFAULTS: Partial<Record<string, string>> = {
  count: '50',
  startIndex: '1',
  startPage: '1',
  language: '*',
  inputEncoding: 'UTF-8',
  outputEncoding: 'UTF-8',
}
/** Unknown parameters are left empty. */
export const buildSearchUrl = (template: string, terms: string): string =>
  template.replace(/\{([\w:]+)\??\}/g, (_, name: string) =>
    name === 'searchTerms' ? encodeURIComponent(terms) : (SEARCH_DEFAULTS[name] ?? ''),
  )

/** Whether `url` is the address `from` with "https" in place of "http", or a page beside it. Many servers redirect there. */
export function isSecured(from: string, url: string): boolean {
  const [before, after] = [URL.parse(from), URL.parse(url)]
  return before?.protocol === 'http:' && after?.protocol === 'https:' && before.host === after.host
}

/**
 * Returns the login if the address has the same origin as the catalog: a feed may link to any host. The login may also
 * go to the same host by "https".
 */
export function loginFor(
  url: string,
  catalogUrl: string,
  login: Credentials | null | undefined,
): Credentials | undefined {
  const origin = URL.parse(url)?.origin
  const isOfCatalog = origin && (origin === URL.parse(catalogUrl)?.origin || isSecured(catalogUrl, url))
  return login && isOfCatalog ? login : undefined
}
