import { endsBefore } from './first-part.ts'
import { audioLocatorAtFraction, getTotalDuration, type ReadingOrder } from './locator-fractions.ts'
import type { Locator } from './locator.ts'
import { pageAtShare, pageForLocator } from './pages.ts'

/*
 * A page, and the second at which it is spoken: the last two that certainly belong together. A recording keeps them
 * beside its position. They tell better than the share of the book which place of the text belongs to one of the
 * recording: only one of the two may begin with a long preface.
 */

/** `share` is the second's share of the recording. */
export type HeardPage = { page: Locator; share: number }
export type FoundPlace = { locator: Locator; confidence: 'exact' | 'approximate' }

/** While the voice is so close to the second, the page is still the right one. */
const SAME_PAGE_SECONDS = 15
const SAME_PAGE = 0.002

const shareOf = (place: Locator | null) => place?.locations?.totalProgression ?? 0
/** Whether the text goes on after the recording's end. */
export const isOfFirstPart = ({ page, share }: HeardPage): boolean => endsBefore(share, shareOf(page))

/** Carries a share over to the other scale. Its beginning and its end belong to those of the first one, too. */
const carryShare = (at: number, from: number, to: number) =>
  at < from ? (to * at) / from : to + ((1 - to) * (at - from)) / (1 - from || 1)

const guess = (locator: Locator | null): FoundPlace | null =>
  locator && { locator, confidence: 'approximate' }

type Search = {
  recording: ReadingOrder
  /** Whether chapters tell the place. Then only the known page and its second tell it better. */
  isMapped: boolean
}

/** Finds the page for a share of the recording. `pages` are those of the ebook, which may be another edition. */
export function findHeardPage(
  heard: HeardPage,
  at: number,
  { recording, isMapped, pages }: Search & { pages: readonly Locator[] | null | undefined },
): FoundPlace | null {
  const { page, share } = heard
  const isInEdition =
    !pages?.length || Math.abs(shareOf(pageForLocator(page, pages)) - shareOf(page)) < 1 / pages.length
  if (isInEdition && Math.abs(at - share) * getTotalDuration(recording) <= SAME_PAGE_SECONDS)
    return { locator: page, confidence: 'exact' }
  const read = shareOf(page)
  const reached = isOfFirstPart(heard) ? (at * read) / share : carryShare(at, share, read)
  return isMapped ? null : guess(pageAtShare(reached, pages))
}

/** Finds the second for a share of the text. A recording that ends before that goes on where it was last heard. */
export function findSecondOf(
  heard: HeardPage,
  at: number,
  { recording, isMapped }: Search,
): FoundPlace | null {
  const { page, share } = heard
  const isAfterEnd = isOfFirstPart(heard) && at * share > shareOf(page)
  const second = audioLocatorAtFraction(isAfterEnd ? share : carryShare(at, shareOf(page), share), recording)
  if (second && Math.abs(at - shareOf(page)) < SAME_PAGE) return { locator: second, confidence: 'exact' }
  return isMapped ? null : guess(second)
}
