import { findServer } from '#app/database/servers/servers.ts'
import type { MusicSourceAdapter, MusicSourceKind, PlexMusicLibrary } from '#app/lib/music/records.ts'
import { findPlexClient } from '#app/services/plex/account/client.ts'
import { plexMusicSource } from '#app/services/plex/music-source.ts'
import { SubsonicClient } from '#app/services/subsonic/client.ts'
import { loadNavidromeCredentials, type SubsonicLogin } from '#app/services/subsonic/credentials.ts'
import { navidromeLabel, navidromeSource } from '#app/services/subsonic/music-source.ts'

export const SOURCE_LABELS: Record<MusicSourceKind, string> = { plex: 'Plex', navidrome: 'Navidrome' }

/** `account` says where the user signed in, and as whom. */
export type MusicConnection = { adapter: MusicSourceAdapter; label: string; account?: MusicAccount }
export type MusicAccount = Pick<SubsonicLogin, 'baseUrl' | 'username'>

/** Returns null while a sign-in or a library is missing. Sends no request. */
export async function connectSource(
  source: MusicSourceKind,
  library: PlexMusicLibrary | null,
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
  return client && { adapter: plexMusicSource(client, library.sectionKey), label: library.title }
}
