import { readTabValue, writeTabValue } from '#app/platform/storage/tab-storage.ts'
import { type Storefront, STOREFRONT_PROVIDERS } from './store-table.ts'

export type StoreAction = 'browse' | 'library' | 'help'

/** Not part of the table, so that a link that is edited to another host isn't opened by accident. */
const ALLOWED_HOSTS = new Set([
  'libro.fm',
  'support.libro.fm',
  'bookshop.org',
  'support.bookshop.org',
  'www.kobo.com',
  'help.kobo.com',
  'www.amazon.com',
  'kdp.amazon.com',
  'play.google.com',
  'support.google.com',
  'www.ebooks.com',
  'support.ebooks.com',
  'www.baen.com',
  'www.dragonsteelbooks.com',
  'support.dragonsteelbooks.com',
  'www.smashwords.com',
  'www.humblebundle.com',
  'standardebooks.org',
  'www.gutenberg.org',
  'www.epubbooks.com',
])

export const getStore = (id: string | undefined): Storefront | undefined =>
  STOREFRONT_PROVIDERS.find((store) => store.id === id)

export const findStores = (text: string): Storefront[] =>
  STOREFRONT_PROVIDERS.filter(({ name, summary }) =>
    `${name} ${summary}`.toLowerCase().includes(text.trim().toLowerCase()),
  )

export const storefrontStartAction = ({ library }: Storefront): StoreAction =>
  library ? 'library' : 'browse'

export function storefrontActionUrl(
  id: string | undefined,
  action: StoreAction,
  query = '',
): string | undefined {
  const store = getStore(id)
  const url = URL.parse(
    { browse: store?.browseUrl, library: store?.library?.url, help: store?.helpUrl }[action] ?? '',
  )
  if (url?.protocol !== 'https:' || !ALLOWED_HOSTS.has(url.host) || url.username || url.password)
    return undefined
  if (action === 'browse' && store?.search && query.trim())
    url.searchParams.set(store.search.parameter, query.trim())
  return url.href
}

/** Returns the address for what the user typed: any web site, unlike the table's links. */
export function siteUrlFromInput(input: string): string | undefined {
  const text = input.trim()
  // In "nas.local:8083", the colon begins a port
  const hasScheme = /^[a-z][a-z\d+.-]*:\/\/|^[a-z\d+-]+:(?!\d)/i.test(text)
  const url = /\s/.test(text) ? null : URL.parse(hasScheme ? text : `https://${text}`)
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return undefined
  return /^[^.].*\..*[^.]$/.test(url.hostname) ? url.href : undefined
}

export const siteName = (url: string): string | undefined =>
  URL.parse(url)?.hostname.replace(/^www\./, '') || undefined

/** Identifies the typed site in a route. Its address isn't in the route, so that no link can open a site here. */
export const TYPED_SITE_ID = 'web'
const TYPED_SITE_KEY = 'typed site'
export const getTypedSite = (): string | undefined => readTabValue(TYPED_SITE_KEY)
export const setTypedSite = (address: string): void => writeTabValue(TYPED_SITE_KEY, address)
