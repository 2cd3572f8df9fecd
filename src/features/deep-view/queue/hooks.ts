import { getAudiobookTranscriptUrl } from '#app/core/files/storage-layout.ts'
import { getPublicationOpensInFlight, isPublicationRetained } from '#app/core/native/native-player.ts'
import type { DeepViewTrack } from '#app/features/deep-view/indexing/index-transcript.ts'
import { bookTranscriptJobFor } from '#app/features/transcripts/book-plan.ts'
import { deleteAudiobookTranscript, getAudiobookTranscript } from '#app/features/transcripts/queries.ts'
import { runWholeBookTranscript } from '#app/features/transcripts/whole-book.ts'
import { appState } from '#app/platform/app-state.ts'
import { linkedReadalongNative } from '#app/platform/speech/recognition.ts'
import type { AppDispatch, RootState } from '#app/store/types.ts'

/** A publication that never finishes opening must not block the queue for ever. */
const OPENING_WINDOW_MS = 60_000

export type StoreAccess = { dispatch: AppDispatch; getState: () => RootState }
export type DeepViewQueueHooks = ReturnType<typeof createQueueHooks>

const transcriptJobForTracks = (audioBookUuid: string, tracks: readonly DeepViewTrack[]) =>
  bookTranscriptJobFor({
    mapPath: getAudiobookTranscriptUrl(audioBookUuid),
    audioBookUuid,
    tracks: tracks.map(({ audioPath, duration }) => ({ uri: audioPath, duration })),
    origin: 'user',
    nowMs: Date.now(),
  })

/** Functions with which the queue finds out what the user is doing, and transcribes audiobooks. */
export function createQueueHooks(store: StoreAccess, lastOpenedAt: () => number) {
  const isOpening = () => {
    const { currentlyPlayingBookUuid, isPublicationReady, publicationOpenError } = store.getState().playback
    const isUnfinished = !!currentlyPlayingBookUuid && !isPublicationReady && !publicationOpenError
    return isUnfinished && Date.now() - lastOpenedAt() < OPENING_WINDOW_MS
  }
  const stopped = new Set<string>()
  return {
    isInUse(bookUuid: string): boolean {
      const { currentTrack, currentlyPlayingBookUuid } = store.getState().playback
      return currentTrack?.bookUuid === bookUuid || (isOpening() && currentlyPlayingBookUuid === bookUuid)
    },
    /** Only one publication can be open. Listening to a plain audiobook needs none. */
    mayOpenPublication(): boolean {
      const { currentTrack, currentlyPlayingBookUuid, currentlyPlayingFormat } = store.getState().playback
      const isPlainListening =
        currentTrack?.bookUuid === currentlyPlayingBookUuid && currentlyPlayingFormat === 'audiobook'
      const isUsed = isOpening() || (!!currentTrack && !isPlainListening)
      return appState() === 'active' && !isUsed && !isPublicationRetained() && !getPublicationOpensInFlight()
    },
    async transcribe(bookUuid: string, tracks: readonly DeepViewTrack[]) {
      stopped.delete(bookUuid)
      const hadTranscript = !!(await getAudiobookTranscript(bookUuid))
      if (stopped.delete(bookUuid)) return { status: null, skipped: 'stopped' }
      const result = await runWholeBookTranscript(store, bookUuid, transcriptJobForTracks(bookUuid, tracks))
      // A first transcription that was stopped leaves no transcript
      if (stopped.delete(bookUuid) && !hadTranscript)
        await deleteAudiobookTranscript(bookUuid).catch(() => {})
      return result
    },
    stopTranscribing(bookUuid: string): void {
      stopped.add(bookUuid)
      linkedReadalongNative?.clearBookTranscript(bookUuid, null).catch(() => {})
    },
  }
}
