import { completeAddress } from '#app/features/sources/server-address.ts'
import { finiteOrNull } from '#app/lib/json/finite-or-null.ts'
import { peakOrNull, type TrackLoudness } from '#app/lib/music/normalization.ts'
import {
  countLabel,
  detailLine,
  type MusicSourceAdapter,
  type SourceItem,
  type SourceTrack,
} from '#app/lib/music/records.ts'
import { foldText } from '#app/lib/text/comparable-text.ts'
import {
  isPlayableSong,
  type SubsonicAlbum,
  type SubsonicArtist,
  SubsonicClient,
  type SubsonicPlaylist,
  type SubsonicSong,
} from './client.ts'
import {
  credentialsFromPassword,
  saveNavidromeCredentials,
  type SubsonicCredentials,
  type SubsonicLogin,
} from './credentials.ts'

const ROW_COVER_SIZE = 300

/** Stores the login after the server has accepted it. Rejects with a message for the user. */
export async function signInToNavidrome(login: SubsonicLogin): Promise<void> {
  const baseUrl = login.baseUrl.trim() && (await completeAddress(login.baseUrl))
  const credentials = credentialsFromPassword({ ...login, baseUrl })
  if (!credentials.baseUrl) throw new Error("Enter the server's address.")
  if (!credentials.username) throw new Error('Enter your user name.')
  await new SubsonicClient(credentials).ping()
  await saveNavidromeCredentials(credentials)
}

export const navidromeLabel = ({ username, baseUrl }: SubsonicCredentials): string =>
  `${username} on ${baseUrl.replace(/^https?:\/\//i, '')}`

/** Navidrome sends a gain of 0 without a peak for a song that has no tags. */
const taggedGain = (gain: unknown, peak: number | null) =>
  gain === 0 && peak === null ? null : finiteOrNull(gain)

function subsonicLoudness({ replayGain }: SubsonicSong): TrackLoudness {
  const [trackPeak, albumPeak] = [peakOrNull(replayGain?.trackPeak), peakOrNull(replayGain?.albumPeak)]
  return {
    trackGainDb: taggedGain(replayGain?.trackGain, trackPeak),
    albumGainDb: taggedGain(replayGain?.albumGain, albumPeak),
    trackPeak,
    albumPeak,
    loudnessLufs: null,
  }
}

export function navidromeSource(client: SubsonicClient): MusicSourceAdapter {
  const toTrack = (song: SubsonicSong): SourceTrack => ({
    source: 'navidrome',
    id: song.id,
    title: song.title || 'Unknown song',
    artist: song.artist || null,
    album: song.album || null,
    durationSeconds: finiteOrNull(song.duration),
    artworkUrl: client.coverArtUrl(song.coverArt),
    streamUrl: client.streamUrl(song.id),
    loudness: subsonicLoudness(song),
  })
  const toItem = (
    kind: SourceItem['kind'],
    { id, coverArt }: { id: string; coverArt?: string },
    title: string,
    subtitle: string | null,
  ): SourceItem => ({
    source: 'navidrome',
    kind,
    id,
    title,
    subtitle,
    artworkUrl: client.coverArtUrl(coverArt, ROW_COVER_SIZE),
  })
  const toArtist = (artist: SubsonicArtist) =>
    toItem(
      'artist',
      artist,
      artist.name || 'Unknown artist',
      countLabel(artist.albumCount, 'album', 'albums'),
    )
  const toAlbum = (album: SubsonicAlbum) =>
    toItem(
      'album',
      album,
      album.name || album.title || 'Unknown album',
      detailLine(album.artist, album.year) || null,
    )
  const toPlaylist = (playlist: SubsonicPlaylist) =>
    toItem('playlist', playlist, playlist.name || 'Playlist', countLabel(playlist.songCount, 'song', 'songs'))

  // The server's search doesn't include playlists, so they are read once and searched here
  let playlists: Promise<SubsonicPlaylist[]> | undefined
  const readPlaylists = () =>
    (playlists ??= client.getPlaylists().catch((error: unknown) => {
      playlists = undefined
      throw error
    }))

  async function songsOf({ kind, id }: SourceItem): Promise<SubsonicSong[]> {
    if (kind === 'playlist') return (await client.getPlaylist(id)).entry ?? []
    const songs: SubsonicSong[] = []
    for (const album of kind === 'artist' ? await client.getArtist(id) : [{ id }])
      songs.push(...((await client.getAlbum(album.id)).song ?? []))
    return songs
  }

  return {
    playlists: async () =>
      (await readPlaylists())
        .toSorted((a, b) => (b.changed ?? '').localeCompare(a.changed ?? ''))
        .map(toPlaylist),
    artists: async () => (await client.getArtists()).map(toArtist),
    artistAlbums: async (id) => (await client.getArtist(id)).map(toAlbum),
    tracks: async (item) => (await songsOf(item)).filter(isPlayableSong).map(toTrack),
    async search(query) {
      const [found, all] = await Promise.all([client.search3(query), readPlaylists().catch(() => [])])
      const wanted = foldText(query)
      return {
        artists: found.artists.map(toArtist),
        albums: found.albums.map(toAlbum),
        playlists: all.filter(({ name }) => foldText(name ?? '').includes(wanted)).map(toPlaylist),
        tracks: found.songs.map(toTrack),
      }
    },
  }
}
