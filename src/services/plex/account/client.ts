import type { Server } from '#app/database/servers/servers.ts'
import { readServerToken } from '#app/features/sources/server-credentials.ts'
import { withoutTrailingSlashes } from '#app/lib/addresses/trailing-slashes.ts'
import { httpError } from '#app/lib/errors/failure-code.ts'
import {
  buildPlexUrl,
  PLEX_API_ENDPOINTS,
  PLEX_LIBRARY_IDENTIFIER,
  PLEX_METADATA_TYPES,
  PLEX_PAGINATION,
  type PlexQuery,
} from './protocol.ts'
import type { PlexContainer, PlexMetadata } from './records.ts'
import { plexFetch, plexRequest, statusLine } from './transport.ts'

const { ITEM, SECTION_ALL, SECTION_SEARCH } = PLEX_API_ENDPOINTS

export type PlexAuth = { baseUrl: string; token: string }
export type PlexPage = { offset?: number; limit?: number; sort?: string; type?: number; filter?: PlexQuery }
export type PlexPlayState = 'playing' | 'paused' | 'stopped'

/** For Plex, 0 is no place: a track that was heard before would count as heard to its end. */
const trackTime = (ms: number) => Math.max(1, Math.round(ms))

/** The client of one Plex media server at one address. It has no state. */
export class PlexClient {
  readonly baseUrl: string
  readonly token: string
  readonly #signal: AbortSignal | undefined

  constructor({ baseUrl, token }: PlexAuth, signal?: AbortSignal) {
    this.baseUrl = withoutTrailingSlashes(baseUrl)
    this.token = token
    this.#signal = signal
  }

  /** Throws for an answer without a container: as an empty page, it would end a listing too early. */
  async #read(address: string, query?: PlexQuery): Promise<PlexContainer> {
    const answer = await plexRequest<{ MediaContainer?: PlexContainer }>(
      buildPlexUrl(address, query),
      this.token,
      { signal: this.#signal },
    )
    if (!answer?.MediaContainer) throw new Error('Plex request failed: the answer has no MediaContainer')
    return answer.MediaContainer
  }

  async #list(address: string, query?: PlexQuery): Promise<PlexMetadata[]> {
    return (await this.#read(address, query)).Metadata ?? []
  }

  async getLibrarySections() {
    return (await this.#read(PLEX_API_ENDPOINTS.SECTIONS(this.baseUrl))).Directory ?? []
  }

  /** `total` is undefined when the server doesn't send it. */
  async getLibraryItems(sectionKey: string, { offset = 0, limit, sort, type, filter }: PlexPage = {}) {
    const { Metadata: items = [], totalSize: total } = await this.#read(
      SECTION_ALL(this.baseUrl, sectionKey),
      {
        'X-Plex-Container-Start': offset,
        'X-Plex-Container-Size': limit || PLEX_PAGINATION.DEFAULT_LIMIT,
        sort,
        type,
        ...filter,
      },
    )
    return { items, total }
  }

  async getSectionAlbums(sectionKey: string, page: PlexPage) {
    const { items, total } = await this.getLibraryItems(sectionKey, {
      ...page,
      type: PLEX_METADATA_TYPES.ALBUM,
    })
    return { albums: items, total: total ?? items.length }
  }

  getSectionArtists(sectionKey: string) {
    const query = { type: PLEX_METADATA_TYPES.ARTIST, sort: 'titleSort' }
    return this.#list(SECTION_ALL(this.baseUrl, sectionKey), query)
  }

  async getSectionFilterValues(sectionKey: string, filter: string) {
    const address = `${SECTION_SEARCH(this.baseUrl, sectionKey)}/${encodeURIComponent(filter)}`
    return (await this.#read(address, { type: PLEX_METADATA_TYPES.ALBUM })).Directory ?? []
  }

  async getSectionCollections(sectionKey: string) {
    const collections = await this.#list(`${SECTION_SEARCH(this.baseUrl, sectionKey)}/collections`)
    return collections.filter(({ childCount = 0 }) => childCount > 0)
  }

  /** Returns the record with its chapter marks. */
  async getMetadata(ratingKey: string): Promise<PlexMetadata> {
    const [item] = await this.#list(PLEX_API_ENDPOINTS.METADATA(this.baseUrl, ratingKey))
    if (!item) throw new Error(`Metadata not found for ${ratingKey}`)
    return item
  }

  getChildren(ratingKey: string) {
    return this.#list(PLEX_API_ENDPOINTS.CHILDREN(this.baseUrl, ratingKey))
  }

  getAlbumTracks(ratingKey: string) {
    return this.getChildren(ratingKey)
  }

  async getTracksMetadata(ratingKeys: readonly string[]) {
    return ratingKeys.length ? this.#list(ITEM(this.baseUrl, ...ratingKeys)) : []
  }

  getAudioPlaylists(sectionID: string) {
    return this.#list(`${this.baseUrl}/playlists`, { playlistType: 'audio', sectionID })
  }

  getPlaylistItems(playlistId: string) {
    return this.#list(`${this.baseUrl}/playlists/${encodeURIComponent(playlistId)}/items`)
  }

  async searchHubs(query: string, { sectionKey, limit = 15 }: { sectionKey?: string; limit?: number } = {}) {
    return (
      (await this.#read(`${this.baseUrl}/hubs/search`, { query, sectionId: sectionKey, limit })).Hub ?? []
    )
  }

  async setTrackProgress(ratingKey: string, timeMs: number): Promise<void> {
    const time = trackTime(timeMs)
    const query = { key: ratingKey, identifier: PLEX_LIBRARY_IDENTIFIER, time, state: 'stopped' }
    await plexRequest(buildPlexUrl(PLEX_API_ENDPOINTS.PROGRESS(this.baseUrl), query), this.token)
  }

  /** Never repeated, because the next report is more current. */
  async reportPlaybackProgress(ratingKey: string, state: PlexPlayState, timeMs: number, duration: number) {
    const key = `/library/metadata/${ratingKey}`
    const time = trackTime(timeMs)
    const query = { ratingKey, key, identifier: PLEX_LIBRARY_IDENTIFIER, state, time, duration }
    const response = await plexFetch(
      buildPlexUrl(PLEX_API_ENDPOINTS.TIMELINE(this.baseUrl), query),
      this.token,
    )
    if (!response.ok) throw httpError(`Plex timeline error: ${statusLine(response)}`, response.status)
  }

  /** The same field name may occur several times. */
  async editMetadata(ratingKey: string, fields: readonly (readonly [string, string])[]): Promise<void> {
    const query = new URLSearchParams([['id', ratingKey], ...fields.map((field) => [...field])])
    await plexRequest(`${ITEM(this.baseUrl, ratingKey)}?${query}`, this.token, { method: 'PUT' })
  }

  async uploadPoster(
    ratingKey: string,
    source: { url: string } | { bytes: Uint8Array<ArrayBuffer>; mimeType: string },
  ): Promise<void> {
    const address = `${ITEM(this.baseUrl, ratingKey)}/posters`
    const upload = { method: 'POST', timeoutMs: 10 * 60_000 }
    const response = await ('url' in source
      ? plexFetch(`${address}?url=${encodeURIComponent(source.url)}`, this.token, upload)
      : plexFetch(address, this.token, {
          ...upload,
          headers: { 'Content-Type': source.mimeType },
          body: source.bytes,
        }))
    if (!response.ok) throw httpError(`Plex refused the cover: ${statusLine(response)}`, response.status)
  }
}

/** Returns null without a token, and for a server that isn't a Plex server. */
export async function findPlexClient(
  server: Server | undefined,
  signal?: AbortSignal,
): Promise<PlexClient | null> {
  const token = server?.provider === 'plex_manual' && (await readServerToken(server.uuid))
  return token ? new PlexClient({ baseUrl: server.baseUrl, token }, signal) : null
}

export async function plexClientOf(server: Server, signal?: AbortSignal): Promise<PlexClient> {
  const client = await findPlexClient(server, signal)
  if (!client) throw httpError('No Plex token found for this server', 401)
  return client
}
