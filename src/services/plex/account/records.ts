import type { PlexConnection } from '#app/database/schema.ts'
import { stringOf, recordsOf } from '#app/lib/json/loose-json.ts'

/* The parts of Plex's answers that the app reads. */

export type PlexPin = { id: number; code: string; clientIdentifier?: string; authToken?: string | null }
export type PlexUser = { id?: number; username: string; email?: string }
export type PlexHomeUser = {
  id: number
  title: string
  thumb?: string
  /** Switching to this member requires their PIN. */
  protected?: boolean
  restricted?: boolean
}
export type PlexDevice = {
  name: string
  clientIdentifier: string
  owned: boolean
  /** The token for this server. Empty when the account service sent none. */
  accessToken: string
  connections: PlexConnection[]
}

/** A library section, or a value of one of its filters. */
export type PlexDirectory = { key: string; title: string; type?: string }
export type PlexChapter = { tag?: string; title?: string; startTimeOffset?: number }
type PlexStream = { streamType?: number } & Partial<
  Record<'gain' | 'albumGain' | 'peak' | 'albumPeak' | 'loudness', string | number>
>
export type PlexPart = {
  key: string
  file?: string
  size?: number
  container?: string
  bitrate?: number
  Stream?: PlexStream[]
}
type PlexTag = { tag: string }

/** An artist, album, track, collection or playlist. Durations and offsets are milliseconds, dates are seconds. */
export type PlexMetadata = {
  ratingKey: string
  title: string
  type?: string
  guid?: string
  index?: number
  /** The disc of a track. */
  parentIndex?: number
  summary?: string
  parentRatingKey?: string
  parentTitle?: string
  grandparentTitle?: string
  originalTitle?: string
  studio?: string
  thumb?: string
  parentThumb?: string
  grandparentThumb?: string
  art?: string
  composite?: string
  originallyAvailableAt?: string
  year?: number
  rating?: number
  addedAt?: number
  updatedAt?: number
  lastViewedAt?: number
  viewOffset?: number
  viewCount?: number
  viewedLeafCount?: number
  leafCount?: number
  childCount?: number
  duration?: number
  librarySectionID?: number
  playlistType?: string
  Media?: { container?: string; bitrate?: number; Part?: PlexPart[] }[]
  Chapter?: PlexChapter[]
  Genre?: PlexTag[]
  Style?: PlexTag[]
  Mood?: PlexTag[]
}
export type PlexContainer = {
  totalSize?: number
  Metadata?: PlexMetadata[]
  Directory?: PlexDirectory[]
  Hub?: { type: string; Metadata?: PlexMetadata[] }[]
}

export const isMusicSection = ({ type }: PlexDirectory): boolean => type === 'artist' || type === 'music'

/** Accepts any value, even a stored column that isn't valid JSON, and returns the entries that have an address. */
export const parsePlexConnections = (value: unknown): PlexConnection[] =>
  recordsOf(value)
    .map(({ protocol, address, port, uri, local, relay, IPv6 }) => ({
      protocol: stringOf(protocol),
      address: stringOf(address),
      port: typeof port === 'number' ? port : 0,
      uri: stringOf(uri),
      local: local === true,
      relay: relay === true,
      IPv6: IPv6 === true,
    }))
    .filter(({ uri }) => uri)

const parsePlexResource = (resource: Record<string, unknown>): PlexDevice => ({
  name: stringOf(resource.name),
  clientIdentifier: stringOf(resource.clientIdentifier),
  owned: resource.owned === true,
  accessToken: stringOf(resource.accessToken),
  connections: parsePlexConnections(resource.connections),
})

/** Returns the servers among an account's resources, which include its players too. */
export const parsePlexServers = (answer: unknown): PlexDevice[] =>
  recordsOf(answer)
    .filter(({ provides }) => stringOf(provides).split(',').includes('server'))
    .map(parsePlexResource)
    .filter(({ clientIdentifier }) => clientIdentifier)
