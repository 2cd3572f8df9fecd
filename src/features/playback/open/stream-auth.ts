import { uniqBy } from 'es-toolkit/array'
import { logger } from '#app/core/logging/logger.ts'
import { nativePlayer } from '#app/core/native/native-player.ts'
import { getServer } from '#app/database/servers/servers.ts'
import { accessTokenOf } from '#app/features/sources/server-credentials.ts'
import { tokenHeader } from '#app/lib/addresses/token-header.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'

/** "https://host:port/" of a web address, else null. */
function streamOrigin(uri: string): string | null {
  const origin = /^https?:\/\/[^/?#]*/i.exec(uri)?.[0]
  return origin ? `${origin}/` : null
}

function streamAuthTargets(tracks: readonly PlayerTrack[]) {
  const targets = tracks.flatMap(({ uri, streamAuth }) => {
    const origin = streamOrigin(uri)
    return origin && streamAuth ? [{ origin, ...streamAuth }] : []
  })
  return uniqBy(targets, ({ origin }) => origin)
}

/** Gives the player the servers' tokens for its streams. Never rejects. */
export async function registerAndroidStreamAuth(tracks: readonly PlayerTrack[]): Promise<void> {
  for (const { origin, kind, serverUuid } of streamAuthTargets(tracks))
    try {
      const token = await accessTokenOf(await getServer(serverUuid))
      await nativePlayer.setStreamAuth(origin, token ? tokenHeader(kind, token) : null)
      if (!token) logger.warn(`[streamAuth] no token for server ${serverUuid}`)
    } catch (error) {
      logger.warn('[streamAuth] could not register stream auth', error)
    }
}
