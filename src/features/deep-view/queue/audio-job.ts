import { getAudiobookTranscriptUrl, getLocalBookFileUrl } from '#app/core/files/storage-layout.ts'
import type { DeepViewTrack, WordReader } from '#app/features/deep-view/indexing/index-transcript.ts'
import {
  entryHasTextIndex,
  getDeepViewStatus,
  getDownloadedAudiobookManifest,
  hasAudioWantedMark,
  markAudioIndexWanted,
  restoreDeepViewStatus,
} from '#app/features/deep-view/queries.ts'
import { isRunning, runAudioIndex } from '#app/features/deep-view/runner.ts'
import { trackKeyOf } from '#app/features/transcripts/chunks.ts'
import { getAudiobookTranscript } from '#app/features/transcripts/queries.ts'
import { linkedReadalongNative } from '#app/platform/speech/recognition.ts'
import type { JobContext, QueuedJob } from './job-context.ts'

const SKIPPED_NOTES: Record<string, string> = {
  'not available': 'On-device transcription is not available on this device.',
  'not downloaded': 'Download the audiobook to transcribe it.',
}

async function downloadedAudiobookTracks(bookUuid: string): Promise<DeepViewTrack[]> {
  const manifest = await getDownloadedAudiobookManifest(bookUuid)
  return (manifest?.readingOrder ?? []).flatMap(({ href, type, title = null, duration = 0 }) => {
    if (!href || !(duration > 0)) return []
    const audioPath = encodeURI(getLocalBookFileUrl(bookUuid, 'audiobook', href))
    const mediaType = type?.replace(/;\s*codecs=.*/, '') || 'audio/mpeg'
    return { href, type: mediaType, title, audioPath, trackKey: trackKeyOf(audioPath), duration }
  })
}

const readSavedWords =
  (audioBookUuid: string): WordReader =>
  async ({ audioPath, trackKey, duration }, from, to) => {
    const saved = await linkedReadalongNative?.ensureTranscript({
      mapPath: getAudiobookTranscriptUrl(audioBookUuid),
      audioBookUuid,
      audioPath,
      trackKey,
      trackDuration: duration,
      from,
      to,
      maxChunks: 0,
    })
    return saved?.words ?? []
  }

/**
 * Transcribes the audiobook if necessary, then indexes the transcript. If the transcription continues in the
 * background, the job ends, and the marked book is queued again once the transcript is complete.
 */
export async function workAudioJob({ bookUuid, hooks }: QueuedJob, context: JobContext): Promise<void> {
  if (isRunning(bookUuid) || (await entryHasTextIndex(bookUuid))) return
  const tracks = await downloadedAudiobookTracks(bookUuid)
  if (!tracks.length) return context.fail('Download the audiobook to index it.')
  const rowBefore = await getDeepViewStatus(bookUuid)
  if (!(await markAudioIndexWanted(bookUuid))) return
  const giveUp = () => restoreDeepViewStatus(bookUuid, hasAudioWantedMark(rowBefore) ? null : rowBefore)

  if (context.isStopRequested()) return giveUp()
  if ((await getAudiobookTranscript(bookUuid))?.status === 'RUNNING') return
  context.report('transcribing')
  const { status, skipped } = await hooks.transcribe(bookUuid, tracks)
  if (context.isStopRequested()) return giveUp()
  if (status !== 'COMPLETE') {
    // It continues in the background
    if (status && status !== 'FAILED' && !skipped) return
    await giveUp()
    return context.fail(
      SKIPPED_NOTES[skipped ?? ''] ??
        (status === 'FAILED'
          ? 'Transcription failed, so the audiobook could not be indexed.'
          : 'The audiobook could not be transcribed.'),
    )
  }
  context.report('indexing')

  if (isRunning(bookUuid)) return
  const result = await runAudioIndex({
    bookUuid,
    tracks,
    readWords: readSavedWords(bookUuid),
    shouldStop: context.isStopRequested,
    onProgress: (done, total) => context.report('indexing', done, total),
  })
  // A newer run of the same book is responsible for the row now
  if (!result.ok && result.cancelled && !isRunning(bookUuid)) await giveUp()
}
