import type { Locator } from '#app/lib/publication/locator.ts'
import type { Clip } from '#app/lib/publication/manifests.ts'
import type { LinkedReadalongState } from './slice.ts'

export { onVoduroScale as heardSentenceRowLocator } from '#app/lib/publication/pages.ts'

/** The live alignment names its clips by this prefix and the sentence's index. */
const LINKED_FRAGMENT_PREFIX = 'lr-'

function linkedSentenceIndexOf(fragmentId: string | null | undefined): number | null {
  const digits = fragmentId?.startsWith(LINKED_FRAGMENT_PREFIX)
    ? fragmentId.slice(LINKED_FRAGMENT_PREFIX.length)
    : ''
  return /^\d+$/.test(digits) ? Number(digits) : null
}

/** Returns the sentence to highlight for a clip of the player. */
export function linkedHighlightForClip(
  clip: Pick<Clip, 'fragmentId' | 'locator'> | null | undefined,
  sync: Pick<LinkedReadalongState, 'status' | 'audioBookUuid' | 'isSearching'>,
  currentTrackBookUuid: string | null | undefined,
): Locator | null {
  if (
    sync.isSearching ||
    sync.status === 'idle' ||
    !sync.audioBookUuid ||
    currentTrackBookUuid !== sync.audioBookUuid
  )
    return null
  if (linkedSentenceIndexOf(clip?.fragmentId) === null) return null
  return clip?.locator?.href && clip.locator.text?.highlight ? clip.locator : null
}

/** Returns where to open the ebook beside an audiobook: at the spoken sentence, else at its own stored position. */
export function linkedVoduroLocator(request: {
  sync: Pick<LinkedReadalongState, 'status' | 'ebookBookUuid' | 'locator'>
  ebookUuid: string | null | undefined
  rowLocator: Locator | null | undefined
}): Locator | null {
  const { sync, ebookUuid, rowLocator } = request
  const follows = ebookUuid && sync.status !== 'idle' && sync.ebookBookUuid === ebookUuid
  return (follows ? sync.locator : null) ?? rowLocator ?? null
}
