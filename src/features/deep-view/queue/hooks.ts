import { getAudiobookTranscriptUrl } from '#app/core/files/storage-layout.ts'
import { getCachedNavigatorBookId } from '#app/core/native/native-player.ts'
import type { DeepViewTrack } from '#app/features/deep-view/indexing/index-transcript.ts'
import { bookTranscriptJobFor } from '#app/features/transcripts/book-plan.ts'
import { deleteAudiobookTranscript, getAudiobookTranscript } from '#app/features/transcripts/queries.ts'
import { runWholeBookTranscript } from '#app/features/transcripts/whole-book.ts'
import { linkedReadalongNative } from '#app/platform/speech/recognition.ts'
import type { AppDispatch, RootState } from '#app/store/types.ts'
import { type BookUseFacts, isBookInUse, isVoduroOrTextAudioLive } from './decisions.ts'
import type { DeepViewQueueHooks } from './job-context.ts'

/** A publication that never finishes opening must not block the queue for ever. */
const OPENING_WINDOW_MS = 60_000

export type StoreAccess = { dispatch: AppDispatch; getState: () => RootState }

const bookUseFacts = ({ playback }: RootState, lastOpenedAt: number): BookUseFacts => ({
  currentBookUuid: playback.currentlyPlayingBookUuid,
  currentFormat: playback.currentlyPlayingFormat,
  isOpening:
    !!playback.currentlyPlayingBookUuid &&
    !playback.isPublicationReady &&
    !playback.publicationOpenError &&
    Date.now() - lastOpenedAt < OPENING_WINDOW_MS,
  audioBookUuid: playback.currentTrack?.bookUuid ?? null,
  liveVoduroBookUuid: getCachedNavigatorBookId(),
})

const transcriptJobForTracks = (audioBookUuid: string, tracks: readonly DeepViewTrack[]) =>
  bookTranscriptJobFor({
    mapPath: getAudiobookTranscriptUrl(audioBookUuid),
    audioBookUuid,
    tracks: tracks.map(({ audioPath, duration }) => ({ uri: audioPath, duration })),
    origin: 'user',
    nowMs: Date.now(),
  })

export function createQueueHooks(store: StoreAccess, lastOpenedAt: () => number): DeepViewQueueHooks {
  const facts = () => bookUseFacts(store.getState(), lastOpenedAt())
  const stopped = new Set<string>()
  return {
    isInUse: (bookUuid) => isBookInUse(facts(), bookUuid),
    isVoduroOrTextAudioLive: () => isVoduroOrTextAudioLive(facts()),
    async transcribe(bookUuid, tracks) {
      stopped.delete(bookUuid)
      const hadTranscript = !!(await getAudiobookTranscript(bookUuid))
      if (stopped.delete(bookUuid)) return { status: null, skipped: 'stopped' }
      const result = await runWholeBookTranscript(store, bookUuid, transcriptJobForTracks(bookUuid, tracks))
      // A first transcription that was stopped leaves no transcript
      if (stopped.delete(bookUuid) && !hadTranscript)
        await deleteAudiobookTranscript(bookUuid).catch(() => {})
      return result
    },
    stopTranscribing(bookUuid) {
      stopped.add(bookUuid)
      linkedReadalongNative?.clearBookTranscript(bookUuid, null).catch(() => {})
    },
  }
}
