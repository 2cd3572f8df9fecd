import type { PlexAuth } from './account/client.ts'
import { buildPlexUrl } from './account/protocol.ts'
import type { PlexPart } from './account/records.ts'

/*
 * Builds addresses on a Plex server. Stored ones never contain the token, because they become part of positions,
 * backups and logs and reach other devices. Covers, the player and downloads send it as a header.
 */

export const plexPictureUrl = (baseUrl: string, path: string | undefined): string | null =>
  path
    ? buildPlexUrl(`${baseUrl}/photo/:/transcode`, {
        width: 900,
        height: 900,
        minSize: 1,
        upscale: 0,
        url: path,
      })
    : null

/** The file as the server stores it. */
export const plexPartUrl = (baseUrl: string, { key }: PlexPart): string =>
  `${baseUrl}/${key.replace(/^\/+/, '')}?download=1`

/** Contains the token. For pictures that are shown directly from the server and never stored. */
export function buildPlexCoverUrl({ baseUrl, token }: PlexAuth, path: string | undefined): string | null {
  const url = plexPictureUrl(baseUrl, path)
  return url && buildPlexUrl(url, { 'X-Plex-Token': token })
}

/** Contains the token. For music, whose queue is never stored. */
export const buildPlexStreamUrl = ({ baseUrl, token }: PlexAuth, part: PlexPart): string =>
  buildPlexUrl(plexPartUrl(baseUrl, part), { 'X-Plex-Token': token })
