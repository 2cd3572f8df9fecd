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
import { linkedReadalongNative } from '#app/platform/speech/recognition.ts'
import { audioNoteFor, audioTranscriptStep, decideAfterRun, decideAfterTranscribe } from './decisions.ts'
import type { JobContext, QueuedJob } from './job-context.ts'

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

  const step = audioTranscriptStep(await hooks.transcriptStatus(bookUuid, tracks))
  if (context.isStopRequested()) return giveUp()
  if (step === 'wait') return
  if (step === 'transcribe') {
    context.report('transcribing')
    const transcription = await hooks.transcribe(bookUuid, tracks)
    const next = decideAfterTranscribe(transcription, context.isStopRequested())
    if (next === 'keep-waiting') return
    if (next === 'give-up') {
      await giveUp()
      if (!context.isStopRequested()) context.fail(audioNoteFor(transcription))
      return
    }
    context.report('indexing')
  }

  if (isRunning(bookUuid)) return
  const result = await runAudioIndex({
    bookUuid,
    tracks,
    readWords: readSavedWords(bookUuid),
    shouldStop: context.isStopRequested,
    onProgress: (done, total) => context.report('indexing', done, total),
  })
  const cancelled = !result.ok && result.cancelled
  if (decideAfterRun({ cancelled, paneRunning: isRunning(bookUuid) }) === 'restore') await giveUp()
}
