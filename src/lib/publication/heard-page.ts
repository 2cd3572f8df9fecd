import { endsBefore, LONGEST_PREFACE } from './first-part.ts'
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

/**
 * Returns the share of the text at which the recording ends. One that is far ahead of its text ends before it: notes follow
 * there, or parts of the book that are recorded elsewhere.
 */
function endInText({ page, share }: HeardPage): number {
  const read = shareOf(page)
  return share - read > LONGEST_PREFACE ? read / share : 1
}

type Scale = { known: number; end: number }
/** Carries a share over to the other scale. The beginnings of both belong together, and so do the known places and the ends. */
const carryShare = (at: number, from: Scale, to: Scale) =>
  at < from.known
    ? (to.known * at) / from.known
    : to.known + ((to.end - to.known) * (at - from.known)) / (from.end - from.known || 1)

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
  const inText = { known: shareOf(page), end: endInText(heard) }
  return isMapped ? null : guess(pageAtShare(carryShare(at, { known: share, end: 1 }, inText), pages))
}

/** Finds the second for a share of the text. A recording that ends before that goes on where it was last heard. */
export function findSecondOf(
  heard: HeardPage,
  at: number,
  { recording, isMapped }: Search,
): FoundPlace | null {
  const { page, share } = heard
  const inText = { known: shareOf(page), end: endInText(heard) }
  const reached = at > inText.end ? share : carryShare(at, inText, { known: share, end: 1 })
  const second = audioLocatorAtFraction(reached, recording)
  if (second && Math.abs(at - shareOf(page)) < SAME_PAGE) return { locator: second, confidence: 'exact' }
  return isMapped ? null : guess(second)
}
