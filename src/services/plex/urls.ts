import { rehostPlexUrl } from '#app/lib/rehost-plex-url.ts'
import type { PlexAuth } from './account/client.ts'
import { buildPlexUrl } from './account/protocol.ts'
import type { PlexPart } from './account/records.ts'

export const buildPlexCoverUrl = ({ baseUrl, token }: PlexAuth, path: string | undefined): string | null =>
  path
    ? buildPlexUrl(`${baseUrl}/photo/:/transcode`, {
        width: 900,
        height: 900,
        minSize: 1,
        upscale: 0,
        url: path,
        'X-Plex-Token': token,
      })
    : null

/**
 * The file as the server stores it. Manifests hold this address without a token, since a saved place quotes it and
 * places travel to other devices and into logs.
 */
export const plexPartUrl = (baseUrl: string, { key }: PlexPart): string =>
  `${baseUrl}/${key.replace(/^\/+/, '')}?download=1`

/** A stored address at the server's current host, with its current token. No other host is given the token. */
export function signPlexUrl(href: string, { baseUrl, token }: PlexAuth): string {
  const url = URL.parse(rehostPlexUrl(href, baseUrl) ?? '')
  if (!url || url.origin !== URL.parse(baseUrl)?.origin) return href
  url.searchParams.set('X-Plex-Token', token)
  return url.href
}

export const buildPlexStreamUrl = (auth: PlexAuth, part: PlexPart): string =>
  signPlexUrl(plexPartUrl(auth.baseUrl, part), auth)
