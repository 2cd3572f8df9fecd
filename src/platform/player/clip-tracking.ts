import type { Clip } from '#app/lib/publication/manifests.ts'
import { emitNativeEvent, onNativeEvent } from '#app/platform/bridge/native-events.ts'
import { publications } from '#app/platform/storage/publications.ts'
import { endOfClip, spokenClip } from './places.ts'
import { trackPlayer } from './track-player.ts'

/** By track, its sentences in the order in which they are spoken. */
let clipsByTrack = new Map<string, Clip[]>()
let loading = Promise.resolve()

export function addClips(clips: Clip[]): void {
  const all = new Map(
    [...clipsByTrack.values(), clips].flat().map((clip) => [`${clip.relativeUrl} ${clip.start}`, clip]),
  )
  const inOrder = [...all.values()].toSorted((a, b) => a.start - b.start)
  clipsByTrack = Map.groupBy(inOrder, ({ relativeUrl }) => relativeUrl)
  if (trackPlayer.isPlaying) reportChanges()
}
/** Called when other tracks were loaded. */
export function resetClips(): void {
  clipsByTrack = new Map()
  reported = {}
  findMissingClips()
}
/** Loads the sentences of books that were opened since then. */
export function findMissingClips(): void {
  const [track] = trackPlayer.tracks
  if (clipsByTrack.size || track?.format !== 'readaloud') return
  loading = publications.getClips(track.bookUuid).then(
    (clips) => {
      if (trackPlayer.tracks[0]?.bookUuid !== track.bookUuid) return
      const sounds = new Set(trackPlayer.tracks.map(({ relativeUri }) => relativeUri))
      addClips(clips.filter(({ relativeUrl, silent }) => !silent && sounds.has(relativeUrl)))
    },
    () => {},
  )
}

const clipsHere = () =>
  clipsByTrack.get(trackPlayer.tracks[trackPlayer.currentPlace().index]?.relativeUri ?? '') ?? []
/** Returns the sentence at the player's place: the one being spoken, else the last before it, else the first. */
export function nearestClip(): Clip | null {
  const clips = clipsHere()
  const { seconds } = trackPlayer.currentPlace()
  return clips.findLast(({ start }) => start <= seconds) ?? clips[0] ?? null
}
const clipNow = () => spokenClip(clipsHere(), trackPlayer.currentPlace().seconds)
export async function currentClip(): Promise<Clip | null> {
  findMissingClips()
  await loading
  return clipNow()
}

/**
 * Whether this sentence is being spoken. A page that turned by itself reports its first sentence, which may have begun
 * on the page before: the player must not seek back to it.
 */
export function isSpokenNow(relativeUri: string, seconds: number): boolean {
  const clips = clipsHere()
  // Not before the first sentence, nor where none has been recognised yet
  const clip = spokenClip(clips, seconds)
  if (!trackPlayer.isPlaying || clip?.relativeUrl !== relativeUri) return false
  return Math.abs(clips.indexOf(clip) - clips.indexOf(nearestClip()!)) <= 1
}

/** `clip` is null between two sentences, and undefined when the next one must be reported in any case. */
let reported: { clip?: Clip | null; chapter?: object } = {}
let nextSentence: ReturnType<typeof setTimeout> | undefined

function reportChanges() {
  clearTimeout(nextSentence)
  const { index, seconds } = trackPlayer.currentPlace()
  const { chapters = [] } = trackPlayer.tracks[index] ?? {}
  // Before the first, the chapter of an earlier track goes on
  const chapterIndex = chapters.findLastIndex(({ startTime }) => startTime <= seconds)
  const chapter = chapters[chapterIndex]
  if (chapter && chapter !== reported.chapter) {
    const { title: chapterTitle, startTime, endTime } = chapter
    emitNativeEvent('chapterChanged', { chapterIndex, chapterTitle, startTime, endTime })
  }
  const clip = clipNow()
  const isNew = clip !== reported.clip
  reported = { clip, chapter }
  // The exact second, as the reported positions are late by up to a word
  const now = trackPlayer.currentPlace().seconds
  const clips = clipsHere()
  const moment = clip
    ? endOfClip(clips, clips.indexOf(clip))
    : (clips.find(({ start }) => start > now)?.start ?? Infinity)
  if (trackPlayer.isPlaying && moment < Infinity)
    nextSentence = setTimeout(reportChanges, Math.max(1, ((moment - now) / trackPlayer.rate) * 1000))
  if (isNew && clip) emitNativeEvent('clipChanged', clip)
  else if (isNew) emitNativeEvent('clipEnded', undefined)
}

/** Runs after all listeners of the current event, as they must hear of a new track before its chapter. */
const reportChangesNext = () => queueMicrotask(reportChanges)

export function startClipTracking(): void {
  onNativeEvent('seeked', () => {
    // So that the clip is reported again, even if it is the same
    reported.clip = undefined
    reportChangesNext()
  })
  onNativeEvent('trackChanged', () => trackPlayer.isPlaying && reportChangesNext())
  // A position that the reader has set isn't reported back to it before playback starts
  onNativeEvent('positionChanged', () => trackPlayer.isPlaying && reportChangesNext())
  onNativeEvent('isPlayingChanged', ({ isPlaying: plays }) => {
    if (plays) reported.clip = undefined
    reportChangesNext()
  })
}
