import { range } from 'es-toolkit/math'
import { formatTime } from '#app/features/playback/time-labels.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { EntityTag } from '#app/platform/entity-tagger.ts'
import type { TranscriptWord } from '#app/platform/speech/recognition.ts'
import type { IndexedEntity } from './entity-names.ts'
import { contextAround, type IndexingControls, indexSections } from './index-sections.ts'

const TRANSCRIPT_SLICE_SECONDS = 600

/** A downloaded track of an audiobook. `duration` is in seconds and above 0. */
export type DeepViewTrack = {
  href: string
  type: string
  title: string | null
  audioPath: string
  trackKey: string
  duration: number
}
type Word = Pick<TranscriptWord, 't' | 's'>
export type WordReader = (track: DeepViewTrack, from: number, to: number) => Promise<Word[]>
type AudioSlice = { trackIndex: number; from: number; to: number }
/** For each word of `text`, its offset and the second at which it is spoken. */
type TranscriptText = { text: string; starts: number[]; times: number[] }

export const transcriptSlices = (tracks: readonly { duration: number }[]): AudioSlice[] =>
  tracks.flatMap(({ duration }, trackIndex) =>
    range(0, Math.max(0, duration), TRANSCRIPT_SLICE_SECONDS).map((from) => ({
      trackIndex,
      from,
      to: Math.min(from + TRANSCRIPT_SLICE_SECONDS, duration),
    })),
  )

function wordsToText(words: readonly Word[]): TranscriptText {
  const joined: TranscriptText = { text: '', starts: [], times: [] }
  for (const { t, s } of words) {
    if (!t.trim()) continue
    if (joined.text) joined.text += ' '
    joined.starts.push(joined.text.length)
    joined.times.push(s)
    joined.text += t.trim()
  }
  return joined
}

const wordAt = (starts: readonly number[], offset: number): number =>
  Math.max(
    0,
    starts.findLastIndex((start) => start <= offset),
  )

const sliceTitle = (track: DeepViewTrack, index: number, trackCount: number, from: number): string =>
  `${track.title?.trim() || (trackCount > 1 ? `Part ${index + 1}` : 'Audiobook')}, ${formatTime(from)}`

function transcriptLocator(
  { href, type, duration }: DeepViewTrack,
  title: string,
  { text, starts, times }: TranscriptText,
  tag: EntityTag,
): Locator {
  const seconds = times[wordAt(starts, tag.start)] ?? 0
  return {
    href,
    type,
    title,
    locations: { fragments: [`t=${seconds.toFixed(1)}`], progression: seconds / duration },
    text: contextAround(text, tag),
  }
}

/**
 * Finds the names in an audiobook's saved transcript. A mention's chapter index is the number of its part of the
 * transcript.
 */
export function indexTranscript({
  tracks,
  readWords,
  ...controls
}: IndexingControls & { tracks: readonly DeepViewTrack[]; readWords: WordReader }): Promise<IndexedEntity[]> {
  const slices = transcriptSlices(tracks).map(({ trackIndex, from, to }) => async () => {
    const track = tracks[trackIndex]!
    const transcript = wordsToText(await readWords(track, from, to))
    const title = sliceTitle(track, trackIndex, tracks.length, from)
    return {
      text: transcript.text,
      locate: (tag: EntityTag) => transcriptLocator(track, title, transcript, tag),
    }
  })
  return indexSections('audio stretch', slices, controls)
}
