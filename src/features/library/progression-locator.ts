import { clamp } from 'es-toolkit/math'
import type { Locator } from '#app/lib/publication/locator.ts'

type Manifest = { readingOrder?: readonly { href: string; type?: string; duration?: number }[] } | null

/** Returns the locator at a fraction of the book. Used for its start (0) and its end (1). */
export function getProgressionLocator(
  progression: number,
  inputs: {
    fallbackHref: string
    fallbackType: string
    textPositions?: readonly Locator[] | null
    textManifest?: Manifest
    audioManifest?: Manifest
  },
): Locator {
  const { fallbackHref, fallbackType, textPositions, textManifest, audioManifest } = inputs
  const totalProgression = clamp(progression, 0, 1)
  const pick = <Item>(items: readonly Item[] | null | undefined) =>
    items?.[Math.round(totalProgression * (items.length - 1))]

  const position = pick(textPositions)
  if (position) return { ...position, locations: { ...position.locations, totalProgression } }
  const item = pick(textManifest?.readingOrder ?? audioManifest?.readingOrder)
  if (!item)
    return {
      href: fallbackHref,
      type: fallbackType,
      locations: { progression: totalProgression, totalProgression },
    }
  const atStart = totalProgression === 0
  return {
    href: item.href,
    type: item.type ?? fallbackType,
    locations: {
      progression: atStart ? 0 : 1,
      totalProgression,
      ...(item.duration ? { fragments: [`t=${atStart ? 0 : item.duration}`] } : {}),
    },
  }
}
