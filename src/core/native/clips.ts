import { decodeUriOrKeep } from '#app/lib/addresses/decode-uri.ts'
import { withoutFragment } from '#app/lib/publication/hrefs.ts'
import { getTotalDuration } from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { AudiobookManifest, Clip } from '#app/lib/publication/manifests.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { publications } from '#app/platform/storage/publications.ts'
import { locateLink } from './native-player.ts'

export type TrackLength = { href: string; duration?: number }
export type AudioStart = { relativeUrl: string; start: number }

const after = (mark: string, fragments: string[] = []) =>
  fragments.find((fragment) => fragment.startsWith(mark))?.slice(mark.length)

/** The path of an address, for comparison: the same file can have another host, token or encoding. */
const pathOf = (address: string) => decodeUriOrKeep(address.replace(/^https?:\/\/[^/]*\/?|[?#].*$/gis, ''))
function trackNamed(href: string, tracks: TrackLength[]): TrackLength | undefined {
  const exact = tracks.find((track) => track.href === href)
  if (exact) return exact
  const alike = tracks.filter((track) => pathOf(track.href) === pathOf(href))
  return alike.length === 1 ? alike[0] : undefined
}

/**
 * Returns the track and second for a locator, using its most exact value, or null without one. The tracks may have got
 * other names since, such as when a streamed book was downloaded.
 */
export function resolveAudioStartFromLocator(locator: Locator, tracks: TrackLength[]): AudioStart | null {
  const { fragments, progression, totalProgression } = locator.locations ?? {}
  const own = trackNamed(locator.href, tracks)
  const time = parseFloat(after('t=', fragments) ?? '')
  if (own && Number.isFinite(time)) return { relativeUrl: own.href, start: time }

  // A locator in a readaloud's text can carry the second at which it is spoken
  const spokenIn = trackNamed(after('audioHref=', fragments) ?? '', tracks)
  const spokenAt = parseFloat(after('audioT=', fragments) ?? '')
  if (spokenIn && Number.isFinite(spokenAt)) return { relativeUrl: spokenIn.href, start: spokenAt }

  if (progression !== undefined && own?.duration)
    return { relativeUrl: own.href, start: progression * own.duration }

  const target = (totalProgression ?? Number.NaN) * getTotalDuration(tracks)
  let before = 0
  for (const { href, duration = 0 } of tracks) {
    if (before + duration >= target) return { relativeUrl: href, start: target - before }
    before += duration
  }
  return Number.isFinite(time) ? { relativeUrl: locator.href, start: time } : null
}

/**
 * Returns where a stored place is heard in the player's tracks. The start of a chapter is carried over as the end of the
 * file before it, rounded to thousandths of a second: it is heard in the next file. An episode's end stays one.
 */
export function findStartInTracks(locator: Locator, tracks: readonly PlayerTrack[]): AudioStart | null {
  const lengths = tracks.map(({ relativeUri, duration }) => ({ href: relativeUri, duration }))
  const found = resolveAudioStartFromLocator(locator, lengths)
  const index = tracks.findIndex(({ relativeUri }) => relativeUri === found?.relativeUrl)
  const [track, next] = [tracks[index], tracks[index + 1]]
  const isEnd = found && track?.duration && Math.abs(found.start - track.duration) < 0.001
  return isEnd && next && !track.isEpisode ? { relativeUrl: next.relativeUri, start: 0 } : found
}

type Narrated = { uuid: string; audiobook?: { manifest?: AudiobookManifest | null } | null }

/** The audio of a place in the book; null when nothing is heard there. */
export async function getClip(
  book: Narrated,
  format: 'ebook' | 'audiobook' | 'readaloud',
  locator: Locator,
  positions?: Locator[] | null,
): Promise<Clip | null> {
  if (format !== 'audiobook') return getReadaloudClip(book.uuid, locator, positions)
  const manifest = book.audiobook?.manifest
  return manifest ? resolveAudioStartFromLocator(locator, manifest.readingOrder ?? []) : null
}

/**
 * The clip for a place in a readaloud. If the place isn't narrated, that of the next position, or after the last one of
 * the first.
 */
export async function getReadaloudClip(
  bookUuid: string,
  locator: Locator,
  positions?: Locator[] | null,
): Promise<Clip | null> {
  const place = locator.locations?.totalProgression
  const next =
    place === undefined
      ? undefined
      : (positions?.find(({ locations }) => (locations?.totalProgression ?? 0) > place) ?? positions?.[0])
  // A cover is often followed by a title page, which is just as silent
  return publications.getClip(bookUuid, locator, next).catch(() => null)
}

/** The place in the text that a clip speaks, its sentence first among the fragments. */
export async function resolveVoduroLocatorForClip(bookUuid: string, clip: Clip): Promise<Locator | null> {
  const { textResource, fragmentId } = clip
  if (!textResource) return null
  try {
    const file = withoutFragment(textResource) || textResource
    const locator = await locateLink(bookUuid, { href: fragmentId ? `${file}#${fragmentId}` : file })
    if (!locator || !fragmentId) return locator
    const others = (locator.locations?.fragments ?? []).filter((fragment) => fragment !== fragmentId)
    return { ...locator, locations: { ...locator.locations, fragments: [fragmentId, ...others] } }
  } catch {
    return null
  }
}
