import type { Credentials } from '#app/core/http-authentication.ts'
import { isOnServer } from '#app/lib/addresses/token-header.ts'
import { decodeTwiceEscaped } from '#app/lib/text/markup.ts'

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

/** Returns the login if the address is on the catalog's own server: a feed may link to any host. */
export const loginFor = (
  url: string,
  catalogUrl: string,
  login: Credentials | null | undefined,
): Credentials | undefined => (login && isOnServer(url, catalogUrl) ? login : undefined)
