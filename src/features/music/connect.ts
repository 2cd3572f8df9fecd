import { findServer } from '#app/database/servers/servers.ts'
import { askServerWhereItIs } from '#app/features/sources/health/moved-server.ts'
import { sourceFailureText } from '#app/features/sources/source-failures.ts'
import type { MusicSourceAdapter, MusicSourceKind, PlexMusicLibrary } from '#app/lib/music/records.ts'
import { findPlexClient } from '#app/services/plex/account/client.ts'
import { askPlexServer } from '#app/services/plex/account/session.ts'
import { plexMusicSource } from '#app/services/plex/music-source.ts'
import { SubsonicClient } from '#app/services/subsonic/client.ts'
import { loadNavidromeCredentials, type SubsonicLogin } from '#app/services/subsonic/credentials.ts'
import { navidromeLabel, navidromeSource } from '#app/services/subsonic/music-source.ts'
import type { AppDispatch } from '#app/store/types.ts'

export const SOURCE_LABELS: Record<MusicSourceKind, string> = { plex: 'Plex', navidrome: 'Navidrome' }

/** `account` says where the user signed in, and as whom. */
export type MusicConnection = { adapter: MusicSourceAdapter; label: string; account?: MusicAccount }
export type MusicAccount = Pick<SubsonicLogin, 'baseUrl' | 'username'>

/** Follows the server to its new address, and renews an expired token. */
function plexLibrary(
  { serverUuid, sectionKey }: PlexMusicLibrary,
  dispatch: AppDispatch,
): MusicSourceAdapter {
  const ask = <Answer>(request: (source: MusicSourceAdapter) => Promise<Answer>): Promise<Answer> =>
    askServerWhereItIs(
      serverUuid,
      (server) => dispatch(askPlexServer(server, (client) => request(plexMusicSource(client, sectionKey)))),
      dispatch,
    ).catch((error: unknown) => {
      throw new Error(sourceFailureText('plex_manual', error), { cause: error })
    })
  return {
    playlists: () => ask((source) => source.playlists()),
    artists: () => ask((source) => source.artists()),
    artistAlbums: (id) => ask((source) => source.artistAlbums(id)),
    tracks: (item) => ask((source) => source.tracks(item)),
    search: (query) => ask((source) => source.search(query)),
  }
}

/** Returns null while a sign-in or a library is missing. Sends no request. */
export async function connectSource(
  source: MusicSourceKind,
  library: PlexMusicLibrary | null,
  dispatch: AppDispatch,
): Promise<MusicConnection | null> {
  if (source === 'navidrome') {
    const login = await loadNavidromeCredentials()
    return (
      login && {
        adapter: navidromeSource(new SubsonicClient(login)),
        label: navidromeLabel(login),
        account: { baseUrl: login.baseUrl, username: login.username },
      }
    )
  }
  if (!library?.serverUuid) return null
  const client = await findPlexClient(await findServer(library.serverUuid))
  return client && { adapter: plexLibrary(library, dispatch), label: library.title }
}
