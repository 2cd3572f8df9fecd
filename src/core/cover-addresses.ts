/* The addresses and sizes in which covers are requested from servers. */

/** Few widths, so that covers of nearly one size come from the cache. */
export const COVER_WIDTH_BUCKETS = [400, 600] as const
/** Up to this width a BookOrbit server gives its thumbnail. */
export const COVER_WIDTH_LIST = COVER_WIDTH_BUCKETS[0]
export const COVER_WIDTH_MAX = COVER_WIDTH_BUCKETS[1]

/** The pixel width to request for a cover that is shown `displayWidth` wide. */
export function coverPixelWidth(displayWidth: number, pixelRatio: number): number {
  const pixels = Math.ceil(displayWidth * Math.max(pixelRatio, 1))
  return COVER_WIDTH_BUCKETS.find((width) => width >= pixels) ?? COVER_WIDTH_MAX
}

export const isWebAddress = (address: string): boolean => /^https?:\/\//i.test(address)

/**
 * The address of a Storyteller server's cover. It is relative to the server's origin, whatever path the base address
 * has.
 */
export function getCoverUrl(
  baseUrl: string,
  serverBookId: string,
  options: { height?: number; width?: number; audio?: boolean; version?: string | null } = {},
): string {
  const address = new URL(`/api/v2/books/${serverBookId}/cover`, baseUrl)
  const { audio, height, width, version } = options
  if (audio) address.searchParams.set('audio', 'true')
  if (height) address.searchParams.set('h', String(height))
  if (width) address.searchParams.set('w', String(width))
  if (version) address.searchParams.set('v', version)
  return address.href
}

/** The sizes in which Storyteller's covers are stored on the device. */
export const KEPT_COVER_SIZES = {
  ebook: { height: 352, width: 232 },
  audiobook: { height: 232, width: 232, audio: true },
} as const

/** The sizes in which screens request them. */
export const SHOWN_COVER_SIZES = { ...KEPT_COVER_SIZES, ebook: { height: 348, width: 232 } } as const

const bookOrbitCover = /^(https?:\/\/[^?#]*\/api\/v1\/books\/)(\d+)\/(?:cover|thumbnail)(?:\?([^#]*))?$/i

/** Origins of BookOrbit servers that are too old for a display size: they refuse to give a cover in it. */
const withoutDisplaySize = new Set<string>()

/** The address of a refused cover without its display size, or null when it has none. */
export function plainCoverUrl(address: string): string | null {
  const plain = bookOrbitCover.test(address) && address.replace(/[?&]size=display\b/, '')
  return plain && plain !== address ? plain : null
}
export function noteNoDisplaySize(address: string): void {
  withoutDisplaySize.add(new URL(address).origin)
}

/** The same cover of a BookOrbit server in another size, or null for any other address. */
export function bookOrbitCoverUrl(address: string, pixelWidth: number): string | null {
  const [, books, id, query = ''] = bookOrbitCover.exec(address) ?? []
  if (!books) return null
  const given = new Map(query.split('&').map((part) => [part.split('=', 1)[0]!, part]))
  const valueOf = (name: string) => given.get(name)?.slice(name.length + 1)
  const stamp = valueOf('t') ?? valueOf('v')
  const medium = valueOf('medium')
  const small = pixelWidth <= COVER_WIDTH_LIST
  const parts = [
    stamp && `t=${stamp}`,
    (medium === 'ebook' || medium === 'audio') && `medium=${medium}`,
    !small && !withoutDisplaySize.has(URL.parse(books)?.origin ?? '') && 'size=display',
  ].filter(Boolean)
  return books + id + (small ? '/thumbnail' : '/cover') + (parts.length ? `?${parts.join('&')}` : '')
}

/** Plex servers scale a picture to the size that its address names. */
function withPlexSize(
  address: string,
  sizeFrom: (given: URLSearchParams) => { width: number; height: number } | undefined,
): string {
  if (!address.includes('/photo/:/transcode') || !URL.canParse(address)) return address
  const url = new URL(address)
  const size = sizeFrom(url.searchParams)
  if (!size) return address
  url.searchParams.set('width', String(size.width))
  url.searchParams.set('height', String(size.height))
  return url.href
}

/** The address of the same cover in another width, for servers that offer several. */
export function resizeCoverUrl(address: string | null, width: number, heightToWidth: number): string | null {
  if (!address) return null
  const size = { width, height: Math.round(width * heightToWidth) }
  return (
    bookOrbitCoverUrl(address, width) ??
    withPlexSize(address, (given) => (given.has('width') ? size : undefined))
  )
}

/** Audiobooks have square covers. */
export function squarePlexCoverUrl(address: string | null): string | null {
  if (!address) return null
  return withPlexSize(address, (given) => {
    const [width, height] = [Number(given.get('width')), Number(given.get('height'))]
    const side = Math.max(width, height)
    return width && height && width !== height ? { width: side, height: side } : undefined
  })
}
