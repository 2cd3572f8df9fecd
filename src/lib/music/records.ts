import type { TrackLoudness } from './normalization.ts'

/* What the music pane, the music sources and the player hand to each other. */

export type MusicSourceKind = 'plex' | 'navidrome'
export type PlexMusicLibrary = { serverUuid: string; sectionKey: string; title: string }

export type SourceItem = {
  source: MusicSourceKind
  kind: 'artist' | 'album' | 'playlist'
  id: string
  title: string
  subtitle: string | null
  artworkUrl: string | null
}
export type SourceTrack = {
  source: MusicSourceKind
  id: string
  title: string
  artist: string | null
  album: string | null
  durationSeconds: number | null
  artworkUrl: string | null
  streamUrl: string
  loudness: TrackLoudness
}
type SourceResults = Record<'artists' | 'albums' | 'playlists', SourceItem[]> & {
  tracks: SourceTrack[]
}

export type MusicSourceAdapter = {
  playlists: () => Promise<SourceItem[]>
  artists: () => Promise<SourceItem[]>
  artistAlbums: (artistId: string) => Promise<SourceItem[]>
  tracks: (item: SourceItem) => Promise<SourceTrack[]>
  /** The query isn't blank. */
  search: (query: string) => Promise<SourceResults>
}

export const countLabel = (count: number | undefined, singular: string, plural: string): string | null =>
  Number.isFinite(count) ? `${count} ${count === 1 ? singular : plural}` : null

/** Joins the pieces that aren't empty into one line. */
export const detailLine = (...pieces: (string | number | null | undefined)[]): string =>
  pieces.filter(Boolean).join(' · ')

export function formatSongDuration(seconds: number | null): string | null {
  if (seconds === null || !Number.isFinite(seconds) || seconds < 0) return null
  const whole = Math.round(seconds)
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`
}
