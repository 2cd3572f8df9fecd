import { type Action, createSelector, isAnyOf } from '@reduxjs/toolkit'
import { deferUntilSettled } from '#app/core/idle.ts'
import { nativePlayer } from '#app/core/native/native-player.ts'
import { bookDownloadEndpoints } from '#app/features/downloads/endpoints.ts'
import { getDownloadStatus } from '#app/features/downloads/queries.ts'
import { isPlayingChanged, playerQueued } from '#app/features/playback/playback-slice.ts'
import { getHeldBook } from '#app/features/playback/selectors.ts'
import { linkedReadalongStopped } from '#app/features/readalong/slice.ts'
import { linkedReadalongNative } from '#app/platform/speech/recognition.ts'
import { ebookDownloadFinished, migrationsComplete } from '#app/store/actions.ts'
import { onAction, startAppListening } from '#app/store/listening.ts'
import type { RootState } from '#app/store/types.ts'
import { listenReadTarget } from './listen-target.ts'
import { getWantedTranscripts } from './queries.ts'
import { bookTranscriptRequested, transcriptClosed, transcriptOpened } from './slice.ts'

const AUTO_QUEUE_DELAY_MS = 4000
const RECONCILE_DELAY_MS = 5000

const loadWholeBook = () => import('./whole-book.ts')

/** Starts everything that uses speech recognition: transcripts, and the alignment of an ebook with its audiobook. */
export function startTranscriptListeners(): void {
  const speech = linkedReadalongNative
  onAction(transcriptOpened, async ({ payload: { audioBookUuid } }, api) => {
    api.cancelActiveListeners()
    await (await api.pause(import('./live-transcript.ts'))).runTranscriptPanel(api, audioBookUuid, speech)
  })
  if (!speech) return

  onAction(transcriptClosed, () => speech.cancelTranscript().catch(() => {}))
  onAction(bookTranscriptRequested, async ({ payload: { audioBookUuid } }, api) => {
    const { runWholeBookTranscript, playerTranscriptJob } = await loadWholeBook()
    await runWholeBookTranscript(
      api,
      audioBookUuid,
      playerTranscriptJob(api.getState(), audioBookUuid, 'user'),
      speech,
    )
  })
  onAction(playerQueued, async ({ payload: { tracks } }, api) => {
    api.cancelActiveListeners()
    if (!tracks[0] || tracks.some(({ format }) => format !== 'audiobook')) return
    await api.delay(AUTO_QUEUE_DELAY_MS)
    await (await loadWholeBook()).queueTranscript(api, tracks[0].bookUuid, speech)
  })
  onAction(migrationsComplete, (_, api) => {
    const reconcile = async () => {
      if ((await getWantedTranscripts()).length)
        await (await loadWholeBook()).followWantedTranscripts(api, speech)
    }
    deferUntilSettled(reconcile, { minDelayMs: RECONCILE_DELAY_MS })
  })
  const { deleteBook, cancelDownload } = bookDownloadEndpoints.endpoints
  /** What is aligned: the audiobook's language and its ebook, whoever has linked, downloaded or removed that. */
  const selectAlignedPair = createSelector(
    getHeldBook,
    (book) => book && [book.language, listenReadTarget(book)].join(),
  )
  /** The pair for which the latest alignment began. Undefined before the first one. */
  let aligned: string | null | undefined
  const pairOf = (state: RootState) => selectAlignedPair(state, state.playback.currentTrack?.bookUuid)
  const isOutdated = (action: Action, state: RootState): boolean =>
    // Another edition
    (ebookDownloadFinished.match(action) &&
      action.payload.bookUuid === state.linkedReadalong.ebookBookUuid) ||
    (aligned !== undefined && pairOf(state) !== null && pairOf(state) !== aligned)
  // After a reload, the player goes on without queueing its tracks again
  const playsOn = (action: Action) =>
    aligned === undefined && isPlayingChanged.match(action) && action.payload.isPlaying
  startAppListening({
    predicate: (action, state) => playerQueued.match(action) || playsOn(action) || isOutdated(action, state),
    async effect(action, api) {
      // Before any wait: of two that begin together, the later one goes on
      api.cancelActiveListeners()
      aligned = pairOf(api.getState())
      // The store's own list is empty for a moment after a removal
      const tracks = playerQueued.match(action)
        ? action.payload.tracks
        : await api.pause(nativePlayer.getTracks())
      if (!playerQueued.match(action)) api.dispatch(linkedReadalongStopped())
      await (
        await api.pause(import('#app/features/readalong/live-alignment.ts'))
      ).runLiveAlignment(api, tracks, speech)
    },
  })
  onAction(isAnyOf(deleteBook.matchFulfilled, cancelDownload.matchFulfilled), async ({ meta }, api) => {
    const { bookUuid, format = 'audiobook', comesBack } = meta.arg.originalArgs
    // Of a show, other episodes can be here, and of a book the edition that was to be replaced
    if (format !== 'audiobook' || (await getDownloadStatus({ bookUuid, format })) === 'DOWNLOADED') return
    if (comesBack) await speech.clearBookTranscript(bookUuid, null).catch(() => {})
    else await (await loadWholeBook()).forgetTranscript(api, bookUuid, speech)
  })
}
