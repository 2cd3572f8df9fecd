import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'
import { deviceFetch } from '#app/platform/network.ts'
import type { SubsonicCredentials } from './credentials.ts'

const SUBSONIC_API_VERSION = '1.16.1'
const SUBSONIC_CLIENT_NAME = 'DididevIdozur'
const TIMEOUT_MS = 15_000
const WRONG_LOGIN = 40
const TOKEN_UNSUPPORTED = 41
const NOT_FOUND = 70
const REFUSED = 'The server refused the user name or password.'
const REFUSED_FOR_MS = 15 * 60_000
/**
 * When a login was refused, by its token. It isn't sent again for a while, because some servers lock an account after a
 * few attempts. Signing in makes a new token.
 */
const refusals = new Map<string, number>()

type Entry = { id: string; name?: string; coverArt?: string }
export type SubsonicSong = Entry & {
  title?: string
  artist?: string
  album?: string
  duration?: number
  isDir?: boolean
  isVideo?: boolean
  type?: string
  replayGain?: Partial<Record<'trackGain' | 'albumGain' | 'trackPeak' | 'albumPeak', number>>
}
export type SubsonicAlbum = Entry & { title?: string; artist?: string; year?: number; song?: SubsonicSong[] }
export type SubsonicArtist = Entry & { albumCount?: number; album?: SubsonicAlbum[] }
export type SubsonicPlaylist = Entry & { songCount?: number; changed?: string; entry?: SubsonicSong[] }
/** Empty lists are missing. */
type Answer = {
  status?: string
  error?: { code?: number; message?: string }
  artists?: { index?: { artist?: SubsonicArtist[] }[] }
  artist?: SubsonicArtist
  album?: SubsonicAlbum
  playlists?: { playlist?: SubsonicPlaylist[] }
  playlist?: SubsonicPlaylist
  searchResult3?: { artist?: SubsonicArtist[]; album?: SubsonicAlbum[]; song?: SubsonicSong[] }
}

/** An error with a message for the user. */
class SubsonicError extends Error {
  override name = 'SubsonicError'
  readonly code: number | null

  constructor(message: string, code: number | null = null) {
    super(message)
    this.code = code
  }
}

function failUnreachable(error: unknown): never {
  // An error can quote the address, whose query contains the login
  throw new SubsonicError(`Could not reach the server: ${syncErrorMessage(error).replace(/\?u=\S*/g, '')}`)
}

export const isPlayableSong = ({ isDir, isVideo, type }: SubsonicSong): boolean =>
  !isDir && !isVideo && type !== 'video'

export class SubsonicClient {
  readonly #credentials: SubsonicCredentials

  constructor(credentials: SubsonicCredentials) {
    this.#credentials = credentials
  }

  #endpointUrl(method: string, params: Record<string, string> = {}): string {
    const { baseUrl, username: u, token: t, salt: s } = this.#credentials
    const query = new URLSearchParams({
      u,
      t,
      s,
      v: SUBSONIC_API_VERSION,
      c: SUBSONIC_CLIENT_NAME,
      f: 'json',
      ...params,
    })
    return `${baseUrl}/rest/${method}.view?${query}`
  }

  async #call(method: string, params?: Record<string, string>): Promise<Answer> {
    const { token } = this.#credentials
    if (!hasPassed(REFUSED_FOR_MS, refusals.get(token))) throw new SubsonicError(REFUSED, WRONG_LOGIN)
    const url = this.#endpointUrl(method, params)
    // The time limit applies only until the status arrives, because a large library's list can take longer
    const limit = new AbortController()
    const timer = setTimeout(() => limit.abort(new Error('The request timed out')), TIMEOUT_MS)
    const response = await deviceFetch(url, { headers: { Accept: 'application/json' }, signal: limit.signal })
      .catch(failUnreachable)
      .finally(() => clearTimeout(timer))
    if (response.status === 401) throw new SubsonicError(REFUSED, WRONG_LOGIN)
    if (!response.ok) throw new SubsonicError(`The server answered ${response.status}.`)
    const body = await response
      .json()
      .catch((error: unknown) => (error instanceof SyntaxError ? null : failUnreachable(error)))
    const answer: Answer | undefined = body?.['subsonic-response']
    if (!answer || typeof answer !== 'object')
      throw new SubsonicError('The server did not answer like a Subsonic server.')
    if (answer.status === 'ok') return answer
    const { code = null, message } = answer.error ?? {}
    if (code === WRONG_LOGIN) refusals.set(token, Date.now())
    const isRefused = code === WRONG_LOGIN || code === TOKEN_UNSUPPORTED
    throw new SubsonicError(isRefused ? REFUSED : message || 'The server reported an error.', code)
  }

  async ping(): Promise<void> {
    await this.#call('ping')
  }

  async getArtists() {
    return (await this.#call('getArtists')).artists?.index?.flatMap(({ artist = [] }) => artist) ?? []
  }

  /** Returns the artist's albums. */
  async getArtist(id: string) {
    return (await this.#call('getArtist', { id })).artist?.album ?? []
  }

  async getAlbum(id: string) {
    const { album } = await this.#call('getAlbum', { id })
    if (!album) throw new SubsonicError('Album not found.', NOT_FOUND)
    return album
  }

  async getPlaylists() {
    return (await this.#call('getPlaylists')).playlists?.playlist ?? []
  }

  async getPlaylist(id: string) {
    const { playlist } = await this.#call('getPlaylist', { id })
    if (!playlist) throw new SubsonicError('Playlist not found.', NOT_FOUND)
    return playlist
  }

  async search3(query: string) {
    const counts = { artistCount: '10', albumCount: '10', songCount: '25' }
    const {
      artist = [],
      album = [],
      song = [],
    } = (await this.#call('search3', { query, ...counts })).searchResult3 ?? {}
    return { artists: artist, albums: album, songs: song.filter(isPlayableSong) }
  }

  /** Returns the address of the original file, which isn't transcoded. */
  streamUrl(id: string): string {
    return this.#endpointUrl('stream', { id, format: 'raw' })
  }

  coverArtUrl(id: string | undefined, size = 600): string | null {
    return id ? this.#endpointUrl('getCoverArt', { id, size: String(size) }) : null
  }
}
