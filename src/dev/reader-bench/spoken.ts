import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { PublicationManifest } from '#app/lib/publication/manifests.ts'
import { openNarration, type Narration, type Spoken } from './narration.ts'
import { afterTurn, clipOnPage, partAround } from './steps.ts'

export const isNarrated = ({ readingOrder }: PublicationManifest): boolean =>
  readingOrder.some(({ properties }) => properties?.mediaOverlay)

/** The voice of a book that has one. It begins on the open page, and goes along when the reader turns elsewhere. */
export function useSpoken(
  folder: string,
  manifest: PublicationManifest | undefined,
  onSentence: (place: Locator) => void,
) {
  const [{ isPlaying, clip, trouble }, setSpoken] = useState<Spoken>({ isPlaying: false })
  const [narration, setNarration] = useState<Narration>()
  const begun = useRef(0)
  /** Whether the page shows the sentence that was spoken last. */
  const inView = useRef(false)

  const hear = useEffectEvent((spoken: Spoken) => {
    if (spoken.clip?.locator && spoken.clip !== clip) {
      begun.current = Date.now()
      inView.current = true
      onSentence(spoken.clip.locator)
    }
    if (!spoken.clip) inView.current = false
    setSpoken(spoken)
  })
  useEffect(() => {
    if (!manifest || !isNarrated(manifest)) return
    const opening = openNarration(folder, manifest, (spoken) => hear(spoken))
    opening.then(
      (opened) => opened.clips.length && setNarration(opened),
      (error: Error) => setSpoken({ isPlaying: false, trouble: error.message }),
    )
    return () =>
      void opening.then(
        (opened) => opened.close(),
        () => {},
      )
  }, [folder, manifest])

  const clips = narration?.clips ?? []
  return {
    isPlaying,
    trouble,
    sentence: clip?.locator,
    /** The table, list or the like that is being read. */
    part: isPlaying && clip ? partAround(clip) : undefined,
    narration,
    toggle(place: Locator | undefined) {
      if (isPlaying) return void narration?.stop()
      void narration?.play(place && !inView.current ? clipOnPage(clips, place) : undefined)
    },
    /** On a page where nothing was spoken yet, to its first sentence. */
    step(by: 1 | -1, place: Locator | undefined) {
      if (inView.current || !place) void narration?.step(by)
      else void narration?.moveTo(clipOnPage(clips, place))
    },
    /** The page has changed, by a finger, a link or for the voice itself. */
    arrived(place: Locator & { propLocatorOnPage: boolean }) {
      if (place.propLocatorOnPage) return
      inView.current = false
      if (!isPlaying || !clip) return
      const next = afterTurn(clips, clip, place, Date.now() - begun.current)
      if (next === 'silence') void narration?.stop()
      else void narration?.moveTo(next)
    },
    /** The reader has chosen a place: the voice goes on there, or is silent where nothing is narrated. */
    goTo(place: Locator) {
      inView.current = false
      const there = clipOnPage(clips, place)
      if (!isPlaying) return
      if (there?.textResource === place.href) void narration?.moveTo(there)
      else void narration?.stop()
    },
  }
}
