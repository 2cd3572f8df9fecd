import type { Clip } from '#app/lib/publication/manifests.ts'
import { emitNativeEvent as tell, onNativeEvent } from '#app/platform/bridge/native-events.ts'
import { publications } from '#app/platform/storage/publications.ts'
import { clipInOrder, goesOn } from './clip-order.ts'
import { lastBegun } from './places.ts'
import { currentRate, here, isPlaying, loadedTracks, moveTo, pause } from './sound.ts'

/** The sentences of each track, in the order of its sound. */
let spoken = new Map<string, Clip[]>()
/** As the book orders them; empty for what was narrated here, which has no other order than its sound. */
let inBook: Clip[] = []
/** Null: files are heard whole, as speech that nobody tied to a sentence is speech all the same. */
let leftOut: string[] | null = null
let arriving = Promise.resolve()

export function addClips(clips: Clip[]): void {
  const all = new Map(
    [...spoken.values(), clips].flat().map((clip) => [`${clip.relativeUrl} ${clip.start}`, clip]),
  )
  const inOrder = [...all.values()].toSorted((a, b) => a.start - b.start)
  spoken = Map.groupBy(inOrder, ({ relativeUrl }) => relativeUrl)
  if (isPlaying()) follow()
}
/** For newly loaded tracks. */
export function followAnew(): void {
  spoken = new Map()
  inBook = []
  current = undefined
  told = {}
  findMissingClips()
}
/**
 * Asks the book for its sentences, as it may have been opened since. One that was narrated here has none: those are
 * added.
 */
export function findMissingClips(): void {
  const [track] = loadedTracks()
  if (spoken.size || track?.format !== 'readaloud') return
  arriving = publications.getClips(track.bookUuid).then(
    (clips) => {
      if (loadedTracks()[0]?.bookUuid !== track.bookUuid) return
      const sounds = new Set(loadedTracks().map(({ relativeUri }) => relativeUri))
      inBook = clips.filter(({ relativeUrl, silent }) => !silent && sounds.has(relativeUrl))
      addClips(inBook)
    },
    () => {},
  )
}

/** Plays only what the book names, in the book's order and without these kinds of it. Null: all of each file again. */
export function keepToBook(leavingOut: string[] | null): void {
  leftOut = leavingOut
  if (isPlaying()) follow()
}

const clipsHere = () => spoken.get(loadedTracks()[here().index]?.relativeUri ?? '') ?? []
const indexAt = (clips: Clip[], seconds: number) =>
  lastBegun(
    clips.map(({ start }) => start),
    seconds,
  )
/** The sentence of this moment, and whether the sound still has to be taken to its start. */
function clipHere(): ReturnType<typeof clipInOrder> {
  const { index, seconds } = here()
  const tracks = loadedTracks()
  const now = { relativeUri: tracks[index]?.relativeUri ?? '', seconds }
  const clips = clipsHere()
  const lastStarted = clips[indexAt(clips, seconds)]
  const begun = leftOut && current && goesOn(current, now) ? current : lastStarted
  if (!begun || !leftOut) return { clip: begun, leap: false }
  return clipInOrder({ clips: inBook, tracks, leftOut }, begun, now)
}
export const clipNow = (): Clip | null => clipHere()?.clip ?? null
export async function currentClip(): Promise<Clip | null> {
  findMissingClips()
  await arriving
  return clipNow()
}

/**
 * A page that turned itself for the narration reports its first sentence, which may have begun on the page before:
 * the voice must not say it again.
 */
export function isBeingSaid(relativeUri: string, seconds: number): boolean {
  const clips = clipsHere()
  if (!isPlaying() || clips[0]?.relativeUrl !== relativeUri) return false
  return Math.abs(indexAt(clips, seconds) - indexAt(clips, here().seconds)) <= 1
}

/** Only where the book has an order of its own: elsewhere the moment alone tells the sentence. */
let current: Clip | undefined
let told: { clip?: Clip; chapter?: object } = {}
let nextSentence: ReturnType<typeof setTimeout> | undefined

function follow() {
  clearTimeout(nextSentence)
  const { index, seconds } = here()
  const { chapters = [] } = loadedTracks()[index] ?? {}
  const chapterIndex = lastBegun(
    chapters.map(({ startTime }) => startTime),
    seconds,
  )
  const chapter = chapters[chapterIndex]
  if (chapter && chapter !== told.chapter) {
    const { title: chapterTitle, startTime, endTime } = chapter
    tell('chapterChanged', { chapterIndex, chapterTitle, startTime, endTime })
  }
  const heard = clipHere()
  if (!heard) return isPlaying() ? pause() : undefined
  const { clip, leap } = heard
  if (clip && leap && isPlaying()) {
    const track = loadedTracks().findIndex(({ relativeUri }) => relativeUri === clip.relativeUrl)
    void moveTo({ index: track, seconds: clip.start })
  }
  const isNew = clip && clip !== told.clip
  current = clip && inBook.includes(clip) ? clip : undefined
  told = { clip, chapter }
  // to the moment; the reports of the position alone would be late by a word
  const now = here().seconds
  const next = clipsHere().find(({ start }) => start > now)?.start ?? Infinity
  const moment = clip?.end !== undefined && clip.end > now ? Math.min(clip.end, next) : next
  if (isPlaying() && moment < Infinity)
    nextSentence = setTimeout(follow, Math.max(1, ((moment - now) / currentRate()) * 1000))
  if (isNew) tell('clipChanged', clip)
}

/** Whoever hears of a new track hears of it before its chapter. */
const followNext = () => queueMicrotask(follow)

export function startClipTracking(): void {
  onNativeEvent('seeked', followNext)
  onNativeEvent('trackChanged', () => isPlaying() && followNext())
  // a place that the reader view set is not told back to it before somebody listens
  onNativeEvent('positionChanged', () => isPlaying() && followNext())
  onNativeEvent('isPlayingChanged', ({ isPlaying: plays }) => {
    if (plays) told.clip = undefined
    followNext()
  })
}
