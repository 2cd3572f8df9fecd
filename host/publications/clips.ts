import type { Locator } from '#app/lib/publication/locator.ts'
import type { Clip } from '#app/lib/publication/manifests.ts'
import { isLinear, type Narrated, readNarration } from './narration.ts'
import type { Publication } from './publication.ts'
import { searchable } from './search.ts'

/** A sentence of the text. The player and the reader move from one to the next. */
export type SpokenFragment = { fragment: string | undefined; href: string; locator: Locator }

/** An audio clip with its position in the text. */
export type NarrationClip = Clip & { textResource: string; locator: Locator }

export type Clips = ReturnType<typeof clipsOf>

/** Finds the text for a position in the narration, and the narration for a position in the text. */
export function clipsOf(publication: Publication) {
  const { files, textOf, atOffset, chapterOf, places, searchChapter } = publication
  const { readingOrder } = publication.manifest
  const narrated = readNarration(files, readingOrder)
  const recorded = narrated.filter(({ silent }) => !silent)
  // A position in the text leads to the nearest sentence with audio, if the book has any audio
  const sought = recorded.length ? recorded : narrated
  const byAudio = Map.groupBy(recorded, ({ audio }) => audio)
  const byText = Map.groupBy(sought, ({ text }) => text)
  for (const sentences of byAudio.values())
    for (const [index, sentence] of sentences.entries()) {
      const next = sentences[index + 1]?.start
      if (sentence.end === undefined && next !== undefined && next > sentence.start) sentence.end = next
    }

  const offsetOf = ({ chapter, fragment }: Narrated) => textOf(chapter).places.get(fragment ?? '') ?? 0
  const clipOf = (sentence: Narrated): NarrationClip => {
    const { chapter, text, fragment, audio, start, end, silent, types, within } = sentence
    return {
      relativeUrl: audio,
      start,
      ...(end !== undefined && { end, duration: end - start }),
      ...(fragment && { fragmentId: fragment }),
      textResource: text,
      locator: atOffset(chapter, offsetOf(sentence), fragment),
      ...(silent && { silent }),
      ...(types.length && { types }),
      ...(within.length && { within }),
      ...(!isLinear(readingOrder[chapter]!) && { linear: false }),
    }
  }
  const fragmentOf = (sentence: Narrated | undefined): SpokenFragment | null =>
    sentence
      ? {
          fragment: sentence.fragment,
          href: sentence.text,
          locator: clipOf(sentence).locator,
        }
      : null

  function spokenAt(href: string, seconds: number): Narrated | undefined {
    const audio = byAudio.has(href) ? href : (files.resolve('', href)?.href ?? href)
    const sentences = byAudio.get(audio)
    return sentences?.findLast(({ start }) => start <= seconds) ?? sentences?.[0]
  }

  /** Returns the offset in the chapter's text to which a locator points. The quoted text is the most exact. */
  function offsetIn(chapter: number, { locations = {}, text }: Locator): number {
    const { text: whole, places: ids } = textOf(chapter)
    const about = (locations.progression ?? 0) * whole.length
    if (text?.highlight) {
      let nearest: number | undefined
      for (const [start] of searchChapter(chapter, searchable(text.highlight.trim()).letters))
        if (nearest === undefined || Math.abs(start - about) < Math.abs(nearest - about)) nearest = start
      if (nearest !== undefined) return nearest
    }
    const marked = locations.fragments?.map((id) => ids.get(id)).find((place) => place !== undefined)
    return marked ?? about
  }

  function sentenceAt(locator: Locator): Narrated | undefined {
    const { fragments = [], position, totalProgression } = locator.locations ?? {}
    const time = fragments.find((fragment) => fragment.startsWith('t='))
    const heard = spokenAt(locator.href, parseFloat(time?.slice(2) ?? '0') || 0)
    if (heard) return heard

    let chapter = chapterOf(locator.href, position)
    let place = locator
    if (chapter === undefined) {
      // The place is in another copy's recording or text, so only its share of the book counts
      if (totalProgression === undefined) return
      const found = places.atShare(totalProgression)
      chapter = found.chapter
      place = { ...locator, locations: { progression: found.progression } }
    }
    const sentences = byText.get(readingOrder[chapter]!.href) ?? []
    const named = sentences.find(({ fragment }) => fragment !== undefined && fragments.includes(fragment))
    if (named || !sentences.length) return named
    const offset = offsetIn(chapter, place)
    return sentences.findLast((sentence) => offsetOf(sentence) <= offset) ?? sentences[0]
  }

  function neighbour(locator: Locator, step: 1 | -1) {
    const from = sentenceAt(locator)
    if (!from) return null
    // One sentence may consist of several clips
    const isPassedOver = ({ chapter, fragment }: Narrated) =>
      chapter === from.chapter ? fragment === from.fragment : !isLinear(readingOrder[chapter]!)
    let index = sought.indexOf(from)
    do index += step
    while (sought[index] && isPassedOver(sought[index]!))
    return fragmentOf(sought[index])
  }

  return {
    all: () => narrated.map(clipOf),
    /** `otherwise` is tried where nothing is narrated at the place itself. */
    at(locator: Locator, otherwise?: Locator): NarrationClip {
      const sentence = sentenceAt(locator) ?? (otherwise && sentenceAt(otherwise))
      if (!sentence) throw new Error('Nothing is narrated at this place')
      return clipOf(sentence)
    },
    fragmentAt: (href: string, seconds: number) => fragmentOf(spokenAt(href, seconds)),
    next: (locator: Locator) => neighbour(locator, 1),
    previous: (locator: Locator) => neighbour(locator, -1),
    starts: () => ({
      clipCount: recorded.length,
      starts: [...byAudio.values()].map((sentences) => clipOf(sentences[0]!)),
    }),
  }
}
