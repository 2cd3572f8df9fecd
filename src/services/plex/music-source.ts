import { chunk, uniqBy } from 'es-toolkit/array'
import { getServers } from '#app/database/servers/servers.ts'
import { finiteOrNull } from '#app/lib/json/finite-or-null.ts'
import { peakOrNull, type TrackLoudness } from '#app/lib/music/normalization.ts'
import {
  countLabel,
  detailLine,
  type MusicSourceAdapter,
  type PlexMusicLibrary,
  type SourceItem,
  type SourceTrack,
} from '#app/lib/music/records.ts'
import { type PlexClient, plexClientOf } from './account/client.ts'
import type { PlexMetadata, PlexPart } from './account/records.ts'
import { isPlexRow } from './library-choice.ts'
import { firstPart } from './manifest.ts'
import { buildPlexCoverUrl, buildPlexStreamUrl } from './urls.ts'

const METADATA_BATCH = 50
const AUDIO_STREAM = 2

/** Lists the music libraries of each machine. One that doesn't answer has none. */
export async function findPlexMusicLibraries(): Promise<PlexMusicLibrary[]> {
  // Only the address of the row that is switched on is kept up to date
  const rows = (await getServers())
    .filter(isPlexRow)
    .toSorted((a, b) => Number(b.enabled === 'true') - Number(a.enabled === 'true'))
  const machines = uniqBy(rows, (row) => row.plexMachineIdentifier ?? row.baseUrl)
  const libraries = machines.map(async (row) => {
    const sections = await plexClientOf(row)
      .then((client) => client.getLibrarySections())
      .catch(() => [])
    const machine = row.plexServerName || row.name
    return sections
      .filter(({ type }) => type === 'artist')
      .map(({ key, title }) => ({
        serverUuid: row.uuid,
        sectionKey: key,
        title: machine ? `${title} on ${machine}` : title,
      }))
  })
  return (await Promise.all(libraries)).flat()
}

function plexLoudness({ Stream: streams = [] }: PlexPart): TrackLoudness {
  const stream = streams.find(({ streamType }) => streamType === AUDIO_STREAM) ?? streams[0]
  return {
    trackGainDb: finiteOrNull(stream?.gain),
    albumGainDb: finiteOrNull(stream?.albumGain),
    trackPeak: peakOrNull(stream?.peak),
    albumPeak: peakOrNull(stream?.albumPeak),
    loudnessLufs: finiteOrNull(stream?.loudness),
  }
}

/** Returns an empty list for a track without a file. */
function plexTrack(client: PlexClient, track: PlexMetadata): SourceTrack | [] {
  const part = firstPart(track)
  if (!part?.key) return []
  return {
    source: 'plex',
    id: track.ratingKey,
    title: track.title || 'Unknown song',
    artist: track.originalTitle || track.grandparentTitle || null,
    album: track.parentTitle || null,
    durationSeconds: track.duration ? track.duration / 1000 : null,
    artworkUrl: buildPlexCoverUrl(client, track.parentThumb || track.thumb || track.grandparentThumb),
    streamUrl: buildPlexStreamUrl(client, part),
    loudness: plexLoudness(part),
  }
}

const SUBTITLES: Record<SourceItem['kind'], (item: PlexMetadata) => string | null> = {
  artist: ({ childCount }) => countLabel(childCount, 'album', 'albums'),
  album: ({ parentTitle, year }) => detailLine(parentTitle, year) || null,
  playlist: ({ leafCount }) => countLabel(leafCount, 'song', 'songs'),
}

export function plexMusicSource(client: PlexClient, sectionKey: string): MusicSourceAdapter {
  const toItems = (kind: SourceItem['kind'], items: readonly PlexMetadata[]): SourceItem[] =>
    items.map((item) => ({
      source: 'plex',
      kind,
      id: item.ratingKey,
      title: item.title,
      subtitle: SUBTITLES[kind](item),
      artworkUrl: buildPlexCoverUrl(client, item.thumb || item.composite),
    }))

  async function listTracks({ kind, id }: SourceItem): Promise<PlexMetadata[]> {
    if (kind === 'playlist') return client.getPlaylistItems(id)
    const children: PlexMetadata[] = []
    for (const { ratingKey } of kind === 'artist' ? await client.getChildren(id) : [{ ratingKey: id }])
      children.push(...(await client.getChildren(ratingKey)))
    return children.filter(({ type }) => type === 'track')
  }

  return {
    async playlists() {
      const playlists = (await client.getAudioPlaylists(sectionKey))
        .filter(({ playlistType = 'audio' }) => playlistType === 'audio')
        .toSorted((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0))
      return toItems('playlist', playlists)
    },
    artists: async () => toItems('artist', await client.getSectionArtists(sectionKey)),
    artistAlbums: async (id) => toItems('album', await client.getChildren(id)),

    /**
     * Reads the full records, because lists don't contain the loudness. Songs whose record can't be read are measured
     * while they play.
     */
    async tracks(item) {
      const listed = await listTracks(item)
      const full = new Map<string, PlexMetadata>()
      for (const keys of chunk(
        listed.map(({ ratingKey }) => ratingKey),
        METADATA_BATCH,
      ))
        for (const track of await client.getTracksMetadata(keys).catch(() => []))
          full.set(track.ratingKey, track)
      return listed.flatMap((track) => plexTrack(client, full.get(track.ratingKey) ?? track))
    },

    async search(query) {
      const hits = (await client.searchHubs(query, { sectionKey }))
        .flatMap(({ Metadata = [] }) => Metadata)
        .filter(
          ({ type, librarySectionID = sectionKey }) =>
            type === 'playlist' || String(librarySectionID) === sectionKey,
        )
      const ofType = (wanted: string) => hits.filter(({ type }) => type === wanted)
      return {
        artists: toItems('artist', ofType('artist')),
        albums: toItems('album', ofType('album')),
        playlists: toItems('playlist', ofType('playlist')),
        tracks: ofType('track').flatMap((track) => plexTrack(client, track)),
      }
    },
  }
}
