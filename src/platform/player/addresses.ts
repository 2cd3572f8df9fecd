import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { fileAddress, service } from '#app/platform/bridge/device.ts'

const host = service('player')
/** What lies on servers comes through the device, which signs in there. */
const streams = new Map<string, string>()

/** Before tracks are played: where the page can load them from. */
export async function findAddresses(tracks: PlayerTrack[]): Promise<void> {
  const onServers = tracks.map(({ uri }) => uri).filter((uri) => /^https?:/i.test(uri))
  if (!onServers.length) return
  const paths = await host.streamPaths(onServers)
  onServers.forEach((uri, at) => streams.set(uri, paths[at]!))
}

/** A browser can miss a moment of an MP3 or AAC file by minutes, unless the device helps it. */
export const addressOf = (uri: string): string =>
  streams.get(uri) ?? fileAddress(uri) + (/\.(mp3|aac)$/i.test(uri) ? '?exact' : '')
