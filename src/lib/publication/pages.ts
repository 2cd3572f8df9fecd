import { minBy } from 'es-toolkit/array'
import { clamp } from 'es-toolkit/math'
import type { Locator } from './locator.ts'

/* Ties text locators to the reader's positions list: one locator for each position, in reading order. */

type Positions = readonly Locator[] | null | undefined

const progressionOf = (locator: Locator) => locator.locations?.progression ?? 0

export function parsePageList(stored: unknown): Locator[] | null {
  try {
    const list: unknown = typeof stored === 'string' ? JSON.parse(stored) : stored
    return Array.isArray(list) ? list : null
  } catch {
    return null
  }
}

const barePath = (href: string) => href.replace(/[?#].*$/s, '').replace(/^\/+/, '')

/** The position at or before the locator in its file; for an unknown file, the nearest by fraction. */
export function pageForLocator(locator: Locator, positions: Positions): Locator | null {
  if (!positions?.length) return null
  const path = barePath(locator.href)
  const inFile = positions.filter(({ href }) => {
    const other = barePath(href)
    return other === path || other.endsWith(`/${path}`) || path.endsWith(`/${other}`)
  })
  const { progression, totalProgression } = locator.locations ?? {}
  if (inFile[0]) {
    if (typeof progression !== 'number') return inFile[0]
    return inFile.findLast((position) => progressionOf(position) <= progression + 0.000001) ?? inFile[0]
  }
  if (typeof totalProgression !== 'number') return null
  return (
    minBy(positions, ({ locations }) => Math.abs((locations?.totalProgression ?? 0) - totalProgression)) ??
    null
  )
}

/** A large page in the reader can contain this many positions. It has the number of the first one. */
const MOST_POSITIONS_ON_PAGE = 5
/**
 * The page number of the locator, as the reader shows it. A highlight has stored that of the page on which it was made,
 * which can begin at an earlier position.
 */
export function pageNumberOf(locator: Locator, positions: Positions): number | null {
  const own = pageForLocator(locator, positions)
  const number = own?.locations?.position ?? null
  const stored = locator.locations?.position
  if (!own || number === null || !stored || stored > number || number - stored >= MOST_POSITIONS_ON_PAGE)
    return number
  const page = positions?.find(({ locations }) => locations?.position === stored)
  return page?.href === own.href ? stored : number
}

/** The same after the reader was sent to a place of this page that is listed with this number. */
export const listedPageNumber = (page: Locator, listed: number, positions: Positions): number | null =>
  pageNumberOf({ ...page, locations: { ...page.locations, position: listed } }, positions)

const withTextType = (locator: Locator): Locator => ({
  ...locator,
  type: locator.type || 'application/xhtml+xml',
})

/** Returns the locator with the fraction and position number that the reader itself would report there. */
export function onVoduroScale(locator: Locator, positions: Positions): Locator {
  const { totalProgression } = pageForLocator(locator, positions)?.locations ?? {}
  const position = pageNumberOf(locator, positions)
  return withTextType({
    ...locator,
    locations: {
      ...locator.locations,
      ...(typeof totalProgression === 'number' && { totalProgression }),
      ...(typeof position === 'number' && { position }),
    },
  })
}

/** The last position at or before the fraction, else the first. */
export function pickPositionForTotalProgression(
  positions: Positions,
  fraction: number | null | undefined,
): Locator | null {
  if (!positions?.[0] || typeof fraction !== 'number' || !Number.isFinite(fraction)) return null
  let picked = positions[0]
  for (const position of positions) {
    const at = position.locations?.totalProgression
    if (typeof at !== 'number') continue
    if (at > fraction) break
    picked = position
  }
  return picked
}

/** The second for a place, rounded by the player, can come before it by this share of the recording. */
const ROUNDING = 0.000001
/**
 * The place at that share of the text, with the number of its page. It is exact, because the screen's pages begin at
 * other words than those of the list: the beginning of the listed one is often on the page before.
 */
export function pageAtShare(fraction: number, positions: Positions): Locator | null {
  const picked = pickPositionForTotalProgression(positions, fraction + ROUNDING)
  const { progression, totalProgression: start = 0 } = picked?.locations ?? {}
  if (!picked || typeof progression !== 'number') return picked && withTextType(picked)
  const next = positions![positions!.indexOf(picked) + 1]
  const length = (next?.locations?.totalProgression ?? 1) - start
  const part = length > 0 ? clamp((fraction - start) / length, 0, 1) : 0
  const end = next?.href === picked.href ? progressionOf(next) : 1
  const exact = progression + part * (end - progression)
  return withTextType({ ...picked, locations: { ...picked.locations, progression: exact } })
}
