import type { GeneratedReadaloud } from '#app/features/readalouds/queries.ts'
import type { NarratedChapter } from '#app/lib/speech/narration-plan.ts'
import type { narrationChapters } from './source.ts'

type Chapter = ReturnType<typeof narrationChapters>[number]
type Recording = { [Column in 'audioManifest' | 'clips']: GeneratedReadaloud[Column] | null }

/** Returns those of the chapters that are recorded, with their sound. */
export function recordedChapters(
  recording: Recording | undefined,
  chapters: readonly Chapter[],
): NarratedChapter[] {
  const clipsOf = Map.groupBy(recording?.clips ?? [], ({ textResource }) => textResource)
  const tracks = recording?.audioManifest?.readingOrder ?? []
  return chapters.flatMap((chapter) => {
    const clips = clipsOf.get(chapter.href) ?? []
    const track = tracks.find(({ href }) => href === clips[0]?.relativeUrl)
    return track
      ? [{ ...chapter, clips, audioRelPath: track.href, durationSeconds: track.duration ?? 0 }]
      : []
  })
}

/** Returns what the audio's manifest says about the voice, and about the chapters that are still to be recorded. */
export function recordingMetadata(
  narratedBy: { engine: string; voiceId: string },
  done: readonly NarratedChapter[],
  missing: readonly Chapter[],
) {
  const last = Math.max(...done.map(({ index }) => index))
  const lacksEnd = missing.some(({ index }) => index > last)
  const unfinished = { ...narratedBy, missing: missing.map(({ href }) => href), lacksEnd }
  return { narratedBy, ...(missing.length > 0 && { unfinished }) }
}
