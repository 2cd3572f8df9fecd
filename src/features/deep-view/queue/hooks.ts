import { getAudiobookTranscriptUrl } from '#app/core/files/storage-layout.ts'
import { getPublicationOpensInFlight, isPublicationRetained } from '#app/core/native/native-player.ts'
import type { DeepViewTrack } from '#app/features/deep-view/indexing/index-transcript.ts'
import { bookTranscriptJobFor } from '#app/features/transcripts/book-plan.ts'
import { deleteAudiobookTranscript, getAudiobookTranscript } from '#app/features/transcripts/queries.ts'
import { reconcileTranscript, runWholeBookTranscript } from '#app/features/transcripts/whole-book.ts'
import { appState } from '#app/platform/app-state.ts'
import { linkedReadalongNative } from '#app/platform/speech/recognition.ts'
import type { AppDispatch, RootState } from '#app/store/types.ts'
import { type BookUseFacts, canOpenNow, isBookInUse, isVoduroOrTextAudioLive } from './decisions.ts'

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
  function facts(): BookUseFacts {
    const { playback } = store.getState()
    const isUnfinished =
      !!playback.currentlyPlayingBookUuid && !playback.isPublicationReady && !playback.publicationOpenError
    return {
      currentBookUuid: playback.currentlyPlayingBookUuid,
      currentFormat: playback.currentlyPlayingFormat,
      isOpening: isUnfinished && Date.now() - lastOpenedAt() < OPENING_WINDOW_MS,
      audioBookUuid: playback.currentTrack?.bookUuid ?? null,
    }
  }
  const stopped = new Set<string>()
  return {
    isInUse: (bookUuid: string) => isBookInUse(facts(), bookUuid),
    /** Only one publication can be open. */
    mayOpenPublication: () =>
      canOpenNow({
        appActive: appState() === 'active',
        voduroOrTextAudioLive: isVoduroOrTextAudioLive(facts()),
        anyRetained: isPublicationRetained(),
        opensInFlight: getPublicationOpensInFlight(),
      }),
    async transcriptStatus(bookUuid: string, tracks: readonly DeepViewTrack[]) {
      const status = (await getAudiobookTranscript(bookUuid))?.status ?? null
      // It can be that of another edition's files
      return status === 'COMPLETE'
        ? reconcileTranscript(
            store,
            bookUuid,
            transcriptJobForTracks(bookUuid, tracks),
            linkedReadalongNative,
          )
        : status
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
