import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { fileAddress, service } from '#app/platform/bridge/device.ts'

const host = service('player')
/** By URL, the path at which the host streams a file from a server. The host adds the login. */
const streams = new Map<string, string>()

/** Called before tracks are played, to find out where the page can load them. */
export async function findAddresses(tracks: PlayerTrack[]): Promise<void> {
  const onServers = tracks.map(({ uri }) => uri).filter((uri) => /^https?:/i.test(uri))
  if (!onServers.length) return
  const paths = await host.streamPaths(onServers)
  onServers.forEach((uri, at) => streams.set(uri, paths[at]!))
}

/**
 * The address for the audio element. Browsers seek wrongly in some MP3 and AAC files, by up to minutes, unless the host
 * corrects their headers.
 */
export const addressOf = (uri: string): string =>
  streams.get(uri) ?? fileAddress(uri) + (/\.(mp3|aac)$/i.test(uri) ? '?exact' : '')
