import { type AudioStart, getReadaloudClip, resolveVoduroLocatorForClip } from '#app/core/native/clips.ts'
import { getFragment, getPositions } from '#app/core/native/native-player.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { Clip } from '#app/lib/publication/manifests.ts'
import { pickPositionForTotalProgression } from '#app/lib/publication/pages.ts'
import { splitTimeFragment } from '#app/lib/publication/time-fragments.ts'

/* Where the reader and the player start when a book opens. */

export const isAudioShapedRow = (locator: Locator | null | undefined): boolean =>
  (locator?.locations?.fragments ?? []).some((fragment) => fragment.startsWith('t='))

type Fragment = { href: string; fragment?: string; locator?: Locator }
function buildFreshSeedClip(
  clip: AudioStart | null | undefined,
  fragment: Fragment | null | undefined,
): Clip | null {
  if (!clip || !fragment) return null
  const { relativeUrl, start } = clip
  return {
    relativeUrl,
    start,
    end: start,
    duration: 0,
    fragmentId: fragment.fragment,
    textResource: fragment.href,
    locator: fragment.locator,
  }
}

export type DurableVoduroSeed = { locator: Locator; clip: Clip | null; stage: 'precise' | 'interpolated' }

async function findSpokenSentence(
  bookUuid: string,
  stored: Locator,
  positions?: Locator[] | null,
): Promise<DurableVoduroSeed | null> {
  const found = await getReadaloudClip(bookUuid, stored, positions)
  const clip = buildFreshSeedClip(
    found,
    found && (await getFragment(bookUuid, found.relativeUrl, found.start)),
  )
  const locator = clip && (await resolveVoduroLocatorForClip(bookUuid, clip))
  return locator && { locator, clip, stage: 'precise' }
}

/** The text place of a readaloud whose stored place may be an audio place: its sentence, else its page. Never throws. */
export async function resolveDurableVoduroLocator(
  bookUuid: string,
  stored: Locator,
  positions?: Locator[] | null,
): Promise<DurableVoduroSeed | null> {
  const precise = await findSpokenSentence(bookUuid, stored, positions).catch(() => null)
  if (precise) return precise
  const list = positions ?? (await getPositions(bookUuid).catch(() => null))
  const locator = pickPositionForTotalProgression(list, stored.locations?.totalProgression)
  return locator && { locator, clip: null, stage: 'interpolated' }
}

export type ResumeSeek = { relativeUri: string; position: number; reason: string }

export function resolveResumeSeek(request: {
  seekToHref?: string | null
  completed: boolean
  clip?: AudioStart | null
  approxResume?: AudioStart | null
  tracks: readonly { relativeUri: string }[]
}): ResumeSeek | null {
  const { seekToHref, completed, clip, approxResume, tracks } = request
  const first = tracks[0]?.relativeUri
  const isLoaded = (uri: string) => tracks.some(({ relativeUri }) => relativeUri === uri)
  const seek = (
    relativeUri: string,
    position: number,
    reason: string,
    reasonWithHref = `seekToHref-${reason}`,
  ) => ({
    relativeUri,
    position,
    reason: seekToHref ? reasonWithHref : reason,
  })
  if (seekToHref) {
    const { baseHref, seconds } = splitTimeFragment(seekToHref)
    if (isLoaded(baseHref)) return { relativeUri: baseHref, position: seconds, reason: 'seekToHref' }
  } else if (completed && first !== undefined) return seek(first, 0, 'completed-restart')
  if (clip) {
    if (isLoaded(clip.relativeUrl)) return seek(clip.relativeUrl, clip.start, 'clip')
    if (first !== undefined) return seek(first, clip.start, 'clip-stale', 'seekToHref-clip-unmatched')
    if (!seekToHref) return null
  }
  if (approxResume) return seek(approxResume.relativeUrl, approxResume.start, 'approx')
  return first === undefined ? null : seek(first, 0, 'fallback-0')
}
