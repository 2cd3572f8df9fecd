import type { BookFormat } from '#app/database/schema.ts'
import type { Locator } from './locator.ts'

/* A readaloud's text place can carry the track and second at which it is spoken, as two of its fragments. */

export const isAudioCoordinate = (fragment: string): boolean => /^audio(?:Href|T)=/.test(fragment)

export function enrichLocatorWithAudioCoords(locator: Locator, trackHref: string, seconds: number): Locator {
  const others = (locator.locations?.fragments ?? []).filter((fragment) => !isAudioCoordinate(fragment))
  return {
    ...locator,
    locations: {
      ...locator.locations,
      fragments: [...others, `audioHref=${trackHref}`, `audioT=${seconds}`],
    },
  }
}

/** Whether a text place gets the second at which it is spoken: that of a readaloud does, while the player has its audio. */
export const shouldEnrichWithAudio = (facts: {
  format: BookFormat | null | undefined
  trackBookUuid: string | null | undefined
  readingBookUuid: string
}): boolean => facts.format === 'readaloud' && facts.trackBookUuid === facts.readingBookUuid

/** Whether a text place carries this second of this track. */
export function isSpokenAt({ locations }: Locator, trackHref: string, seconds: number): boolean {
  const { fragments = [] } = locations ?? {}
  const spokenAt = parseFloat(fragments.find((each) => each.startsWith('audioT='))?.slice(7) ?? '')
  return fragments.includes(`audioHref=${trackHref}`) && Math.abs(spokenAt - seconds) < 1
}
