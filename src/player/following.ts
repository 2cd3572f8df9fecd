import type { Clip } from '#app/core/manifests.ts'
import { emitNativeEvent as tell, onNativeEvent } from '#app/platform/native-events.ts'
import { publications } from '#app/platform/publications.ts'
import { lastBegun } from './places.ts'
import { currentRate, here, isPlaying, loadedTracks } from './sound.ts'

/** The sentences of each track, in their order. */
let spoken = new Map<string, Clip[]>()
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
      if (loadedTracks()[0]?.bookUuid === track.bookUuid) addClips(clips)
    },
    () => {},
  )
}

const clipsHere = () => spoken.get(loadedTracks()[here().index]?.relativeUri ?? '') ?? []
const indexAt = (clips: Clip[], seconds: number) =>
  lastBegun(
    clips.map(({ start }) => start),
    seconds,
  )
export const clipNow = (): Clip | null => clipsHere()[indexAt(clipsHere(), here().seconds)] ?? null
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
  const clips = clipsHere()
  const clipIndex = indexAt(clips, seconds)
  const clip = clips[clipIndex]
  const isNew = clip && clip !== told.clip
  told = { clip, chapter }
  const next = clips[clipIndex + 1]
  // to the moment; the reports of the position alone would be late by a word
  if (isPlaying() && next)
    nextSentence = setTimeout(follow, Math.max(1, ((next.start - seconds) / currentRate()) * 1000))
  if (isNew) tell('clipChanged', clip)
}

/** Whoever hears of a new track hears of it before its chapter. */
const followNext = () => queueMicrotask(follow)
onNativeEvent('seeked', followNext)
onNativeEvent('trackChanged', () => isPlaying() && followNext())
// a place that the reader view set is not told back to it before somebody listens
onNativeEvent('positionChanged', () => isPlaying() && followNext())
onNativeEvent('isPlayingChanged', ({ isPlaying: plays }) => {
  if (plays) told.clip = undefined
  followNext()
})
