import { logger } from '#app/core/logging/logger.ts'
import { getBookServerFields } from '#app/database/books/lookups.ts'
import { readRow } from '#app/database/read-row.ts'
import { getServer, type Server } from '#app/database/servers/servers.ts'
import { storeStreamManifest } from '#app/database/storage/stream-manifests.ts'
import { readServerToken } from '#app/features/sources/server-credentials.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { GoneError } from '#app/lib/errors/failure-code.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'
import { deviceFetch } from '#app/platform/network.ts'
import { type Provider, RECHECK_TIMEOUT_MS } from '#app/services/providers.ts'
import { bookPath, storytellerApiUrl, storytellerListenUrl } from './urls.ts'

/** Marks a stored manifest whose tracks are on the server. */
const STORYTELLER_STREAM_REL = 'lectern:storyteller-stream'
const TIMEOUT_MS = 30_000

/** Returns null for a link that isn't part of the book's stream, to which the token must not be sent. */
function cleanLink(link: unknown) {
  if (!isRecord(link) || typeof link.href !== 'string') return null
  const href = link.href.replace(/^\.\//, '')
  if (!href || /^(?:[a-z][a-z\d+.-]*:|\/)/i.test(href)) return null
  const { type, title, duration } = link
  return {
    href,
    ...(typeof type === 'string' && { type }),
    ...(typeof title === 'string' && { title }),
    ...(typeof duration === 'number' && Number.isFinite(duration) && { duration }),
  }
}
const cleanLinks = (links: unknown) => (Array.isArray(links) ? links.map(cleanLink) : [])

/** Returns null when the server's manifest has no tracks, or an invalid one. */
function normalizeStorytellerStreamManifest(source: unknown): AudiobookManifest | null {
  if (!isRecord(source)) return null
  const tracks = cleanLinks(source.readingOrder)
  if (!tracks.length || !tracks.every((track) => track !== null)) return null
  const toc = cleanLinks(source.toc).filter((link) => link !== null)
  const context = source['@context']
  return {
    '@context': typeof context === 'string' ? context : 'https://readium.org/webpub-manifest/context.jsonld',
    metadata: isRecord(source.metadata) ? source.metadata : { title: '' },
    links: [
      { href: 'manifest.json', type: 'application/audiobook+json', rel: ['self', STORYTELLER_STREAM_REL] },
    ],
    readingOrder: tracks.map((track) => ({
      ...track,
      type: track.type ?? (/\.mp3(?:$|[?#])/i.test(track.href) ? 'audio/mpeg' : 'audio/mp4'),
    })),
    ...(toc.length > 0 && { toc }),
  }
}

const isStorytellerStreamManifest = (manifest: AudiobookManifest | null | undefined): boolean =>
  manifest?.links?.some(({ rel }) => [rel].flat().includes(STORYTELLER_STREAM_REL)) ?? false

export type StreamManifestResult =
  | { status: 'ready'; manifest: AudiobookManifest; updated: boolean }
  /** Without an HTTP status, the audiobook is already downloaded. */
  | { status: 'unavailable'; httpStatus: number | null }
  | { status: 'error'; message: string }

type StreamedBook = {
  bookUuid: string
  serverUuid: string
  serverBookUuid: string
  baseUrl: string
  force?: boolean
}

/** Stores the manifest for streaming in the book's audiobook row, if necessary. */
export async function ensureStorytellerStreamManifest({
  bookUuid,
  serverUuid,
  serverBookUuid,
  baseUrl,
  force,
}: StreamedBook): Promise<StreamManifestResult> {
  const row = await readRow('audiobook', { bookUuid }, 'manifest', 'downloadStatus')
  if (!force && row?.manifest && isStorytellerStreamManifest(row.manifest))
    return { status: 'ready', manifest: row.manifest, updated: false }
  if (row?.downloadStatus === 'DOWNLOADED') return { status: 'unavailable', httpStatus: null }
  const token = await readServerToken(serverUuid)
  if (!token) return { status: 'unavailable', httpStatus: 401 }

  let response: Response
  try {
    response = await deviceFetch(storytellerListenUrl(baseUrl, serverBookUuid), {
      headers: { Authorization: `Bearer ${token}`, Accept: 'application/json' },
      signal: AbortSignal.timeout(TIMEOUT_MS),
    })
  } catch (error) {
    const message = syncErrorMessage(error)
    logger.warn(`[StorytellerStream] manifest fetch failed: ${message}`)
    return { status: 'error', message }
  }
  const httpStatus = response.status
  if (!response.ok) {
    logger.warn(`[StorytellerStream] manifest ${httpStatus} for ${serverBookUuid}`)
    return [401, 403, 404].includes(httpStatus)
      ? { status: 'unavailable', httpStatus }
      : { status: 'error', message: `HTTP ${httpStatus}` }
  }
  const manifest = normalizeStorytellerStreamManifest(await response.json().catch(() => null))
  if (!manifest) {
    logger.warn(`[StorytellerStream] manifest for ${serverBookUuid} unusable`)
    return { status: 'unavailable', httpStatus }
  }
  await storeStreamManifest(bookUuid, manifest)
  return { status: 'ready', manifest, updated: true }
}

export async function synthesizeStorytellerManifest(bookUuid: string, force: boolean): Promise<boolean> {
  const { serverUuid, serverBookUuid } = (await getBookServerFields(bookUuid)) ?? {}
  const audiobook = await readRow('audiobook', { bookUuid }, 'uuid')
  if (!serverUuid || !serverBookUuid || !audiobook) return false
  const { provider, baseUrl } = await getServer(serverUuid)
  if (provider !== 'storyteller_manual') return false
  const book = { bookUuid, serverUuid, serverBookUuid, baseUrl, force }
  const result = await ensureStorytellerStreamManifest(book)
  return result.status === 'ready' && result.updated
}

/** A book that was deleted and added again has another id. */
async function isGone({ uuid, baseUrl }: Server, serverBookUuid: string): Promise<boolean> {
  const response = await deviceFetch(storytellerApiUrl(baseUrl, bookPath(serverBookUuid)), {
    headers: { Authorization: `Bearer ${await readServerToken(uuid)}`, Accept: 'application/json' },
    signal: AbortSignal.timeout(RECHECK_TIMEOUT_MS),
  }).catch(() => null)
  return response?.status === 404
}

export const openStorytellerStream: NonNullable<Provider['openStream']> = async ({ book, server }) => {
  const { uuid: bookUuid, serverBookUuid } = book
  if (!serverBookUuid) return { status: 'unavailable' }
  const { uuid: serverUuid, baseUrl } = server
  const result = await ensureStorytellerStreamManifest({ bookUuid, serverUuid, serverBookUuid, baseUrl })
  if (result.status === 'error') return { status: 'unreachable', message: result.message }
  // Earlier versions of the server answer 404 for every stream
  const mayBeGone = result.status === 'ready' ? !result.updated : result.httpStatus === 404
  if (mayBeGone && (await isGone(server, serverBookUuid))) throw new GoneError('The book is gone')
  if (result.status === 'unavailable')
    return { status: result.httpStatus === 401 ? 'signedOut' : 'unavailable' }
  return { ...result, trackUri: (href) => storytellerListenUrl(baseUrl, serverBookUuid, href) }
}
