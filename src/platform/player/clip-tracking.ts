import type { Clip } from '#app/lib/publication/manifests.ts'
import { emitNativeEvent as tell, onNativeEvent } from '#app/platform/bridge/native-events.ts'
import { publications } from '#app/platform/storage/publications.ts'
import { lastBegun } from './places.ts'
import { trackPlayer } from './track-player.ts'

/** By track, its sentences in the order in which they are spoken. */
let spoken = new Map<string, Clip[]>()
let arriving = Promise.resolve()

export function addClips(clips: Clip[]): void {
  const all = new Map(
    [...spoken.values(), clips].flat().map((clip) => [`${clip.relativeUrl} ${clip.start}`, clip]),
  )
  const inOrder = [...all.values()].toSorted((a, b) => a.start - b.start)
  spoken = Map.groupBy(inOrder, ({ relativeUrl }) => relativeUrl)
  if (trackPlayer.isPlaying) follow()
}
/** Called when other tracks were loaded. */
export function resetClips(): void {
  spoken = new Map()
  told = {}
  findMissingClips()
}
/** Loads the sentences of books that were opened since then. */
export function findMissingClips(): void {
  const [track] = trackPlayer.tracks
  if (spoken.size || track?.format !== 'readaloud') return
  arriving = publications.getClips(track.bookUuid).then(
    (clips) => {
      if (trackPlayer.tracks[0]?.bookUuid !== track.bookUuid) return
      const sounds = new Set(trackPlayer.tracks.map(({ relativeUri }) => relativeUri))
      addClips(clips.filter(({ relativeUrl, silent }) => !silent && sounds.has(relativeUrl)))
    },
    () => {},
  )
}

const clipsHere = () => spoken.get(trackPlayer.tracks[trackPlayer.here().index]?.relativeUri ?? '') ?? []
const indexAt = (clips: Clip[], seconds: number) =>
  lastBegun(
    clips.map(({ start }) => start),
    seconds,
  )
/**
 * The sentences of an audiobook arrive minute by minute. So many seconds after its start, a sentence is over although
 * the next one isn't known.
 */
const LONGEST_SENTENCE = 60
export function clipNow(): Clip | null {
  const { index, seconds } = trackPlayer.here()
  const clips = clipsHere()
  const clip = clips[indexAt(clips, seconds)]
  const mayBeOver = trackPlayer.tracks[index]?.format === 'audiobook'
  return !clip || (mayBeOver && seconds > clip.start + LONGEST_SENTENCE) ? null : clip
}
export async function currentClip(): Promise<Clip | null> {
  findMissingClips()
  await arriving
  return clipNow()
}

/**
 * Whether this sentence is being spoken. A page that turned by itself reports its first sentence, which may have begun
 * on the page before: the player must not seek back to it.
 */
export function isBeingSaid(relativeUri: string, seconds: number): boolean {
  const clips = clipsHere()
  if (!trackPlayer.isPlaying || clips[0]?.relativeUrl !== relativeUri) return false
  return Math.abs(indexAt(clips, seconds) - indexAt(clips, trackPlayer.here().seconds)) <= 1
}

let told: { clip?: Clip; chapter?: object } = {}
let nextSentence: ReturnType<typeof setTimeout> | undefined

function follow() {
  clearTimeout(nextSentence)
  const { index, seconds } = trackPlayer.here()
  const { chapters = [] } = trackPlayer.tracks[index] ?? {}
  const chapterIndex = lastBegun(
    chapters.map(({ startTime }) => startTime),
    seconds,
  )
  const chapter = chapters[chapterIndex]
  if (chapter && chapter !== told.chapter) {
    const { title: chapterTitle, startTime, endTime } = chapter
    tell('chapterChanged', { chapterIndex, chapterTitle, startTime, endTime })
  }
  const clip = clipNow() ?? undefined
  const isNew = clip && clip !== told.clip
  told = { clip, chapter }
  // The exact second, as the reported positions are late by up to a word
  const now = trackPlayer.here().seconds
  const moment = clipsHere().find(({ start }) => start > now)?.start ?? Infinity
  if (trackPlayer.isPlaying && moment < Infinity)
    nextSentence = setTimeout(follow, Math.max(1, ((moment - now) / trackPlayer.rate) * 1000))
  if (isNew) tell('clipChanged', clip)
}

/** Runs after all listeners of the current event, as they must hear of a new track before its chapter. */
const followNext = () => queueMicrotask(follow)

export function startClipTracking(): void {
  onNativeEvent('seeked', () => {
    // So that the clip is reported again, even if it is the same
    told.clip = undefined
    followNext()
  })
  onNativeEvent('trackChanged', () => trackPlayer.isPlaying && followNext())
  // A position that the reader has set isn't reported back to it before playback starts
  onNativeEvent('positionChanged', () => trackPlayer.isPlaying && followNext())
  onNativeEvent('isPlayingChanged', ({ isPlaying: plays }) => {
    if (plays) told.clip = undefined
    followNext()
  })
}
