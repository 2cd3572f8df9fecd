import { type Action, isAnyOf } from '@reduxjs/toolkit'
import { TTS_GENERATION_ENABLED } from '#app/core/build-flags.ts'
import { deferUntilSettled } from '#app/core/idle.ts'
import { nativePlayer } from '#app/core/native/native-player.ts'
import { getBook } from '#app/database/entries/entry-books.ts'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'
import { parseTotalProgression } from '#app/database/shelves/completion.ts'
import { getList, isBookInAutoGenerateList } from '#app/database/shelves/reading-lists.ts'
import { bookDownloadEndpoints } from '#app/features/downloads/endpoints.ts'
import { bookRecordEndpoints } from '#app/features/library/book-endpoints.ts'
import { listEndpoints } from '#app/features/library/list-endpoints.ts'
import { bookDeleted, isPlayingChanged } from '#app/features/playback/playback-slice.ts'
import { getCurrentTrack } from '#app/features/playback/selectors.ts'
import { files } from '#app/platform/storage/files.ts'
import {
  bookLanguageChanged,
  ebookDownloadFinished,
  migrationsComplete,
  playbackEnded,
  ttsGenerationCancelRequested,
  ttsGenerationFailed,
  ttsGenerationFinished,
  ttsGenerationRequested,
  ttsStreamRequested,
} from '#app/store/actions.ts'
import { onAction, startAppListening } from '#app/store/listening.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { prepareNoticeToast } from '#app/store/undo-toast.ts'
import { getRecordedBooks, getStreamedNarrationJobs, narrationLacksEnd, narrationOf } from './queries.ts'
import { narrationWaitsForRoom } from './slice.ts'
import {
  isReaderJump,
  requestAtNextPlace,
  speakPauseRequested,
  speakRateRequested,
  speakRequested,
  speakResumeRequested,
  speakSkipRequested,
  speakStopRequested,
} from './speak/slice.ts'

const ROOM_CHECK_MS = 5000
/** Enough for a few minutes of audio. */
const ROOM_TO_CONTINUE_BYTES = 10 * 2 ** 20
const NO_ROOM_NOTICE = 'Your disk is full. Generating audio continues once there is free space.'
const NO_ROOM_NOTICE_MS = 10_000

const live = () => import('./speak/live.ts')
const generation = () => import('./generation.ts')
const requests = () => import('./requests.ts')
const newText = () => import('./new-text.ts')

async function resumeQueue(dispatch: AppDispatch): Promise<void> {
  const { getActiveNarrationJobs } = await import('./jobs.ts')
  // Most starts need none of the code that generates audio
  if ((await getActiveNarrationJobs()).length) await (await generation()).resumeNarration(dispatch)
  // An ebook may have been replaced right before the app closed
  for (const bookUuid of await getRecordedBooks()) {
    const { hasTakenText, takeNewText } = await newText()
    if (!(await hasTakenText(bookUuid))) await takeNewText(bookUuid, dispatch)
  }
}

const { deleteBook } = bookDownloadEndpoints.endpoints
/** Returns the book that was deleted, or lost a download. */
function removedBookOf(action: Action): string | null {
  if (bookDeleted.match(action)) return action.payload.bookUuid
  return deleteBook.matchFulfilled(action) ? action.meta.arg.originalArgs.bookUuid : null
}

function startSpeakListeners(): void {
  onAction(speakRequested, async ({ payload }, store) => (await live()).startSpeaking(payload, store))
  onAction(isReaderJump, ({ payload: { bookUuid, locator } }, store) => {
    const { speak } = store.getState()
    if (speak.bookUuid === bookUuid && (speak.status === 'playing' || speak.status === 'preparing'))
      store.dispatch(speakRequested({ bookUuid, locator }))
  })
  onAction(speakPauseRequested, async () => (await live()).currentSession()?.pause())
  onAction(isAnyOf(speakResumeRequested, speakSkipRequested), async (action, store) => {
    const elsewhere = requestAtNextPlace(store.getState())
    if (elsewhere) return void store.dispatch(elsewhere)
    const session = (await live()).currentSession()
    await (speakSkipRequested.match(action) ? session?.skip(action.payload.delta) : session?.resume())
  })
  onAction(speakRateRequested, async (_, store) => (await live()).applySpeakRate(store))
  onAction(preferenceEndpoints.endpoints.updateGlobalPreference.matchFulfilled, async ({ meta }, store) => {
    const { name, value } = meta.arg.originalArgs
    if (name === 'ttsNarration' && store.getState().speak.status !== 'idle')
      (await live()).applyNarrationSettings(value, store)
  })
  startAppListening({
    predicate: (action, { speak }) =>
      bookLanguageChanged.match(action) && action.payload.bookUuid === speak.bookUuid,
    effect: async (_, store) => (await live()).beginSentenceAnew(store),
  })
  onAction(bookRecordEndpoints.endpoints.getBook.matchFulfilled, async ({ payload: book }, store) => {
    if (book && book.uuid === store.getState().speak.bookUuid) (await live()).describeSpokenBook(book)
  })
  // Marked as unread, the book would return to the sentence
  onAction(bookRecordEndpoints.endpoints.updateStatus.matchFulfilled, async ({ meta }, store) => {
    const { bookUuid, place } = meta.arg.originalArgs
    const spoken = store.getState().speak.bookUuid
    if (spoken && parseTotalProgression(place?.locator) === 0)
      if ((await entryMemberUuidsOf(bookUuid)).includes(spoken))
        await (await live()).stopSpeaking(store.dispatch)
  })
  onAction(speakStopRequested, async (_, { dispatch }) => (await live()).stopSpeaking(dispatch))
  onAction(isPlayingChanged, async ({ payload }, store) => {
    const { status } = store.getState().speak
    if (!payload.isPlaying || status === 'idle') return
    const { currentSession, stopSpeaking } = await live()
    if (currentSession() || status === 'error') await stopSpeaking(store.dispatch, false)
  })
  startAppListening({
    predicate: (action, { speak }) => !!speak.bookUuid && removedBookOf(action) === speak.bookUuid,
    async effect(_, store) {
      const bookUuid = store.getState().speak.bookUuid!
      const book = await getBook(bookUuid)
      const hasText = [book?.ebook, book?.readaloud].some((text) => text?.downloadStatus === 'DOWNLOADED')
      if (!hasText && store.getState().speak.bookUuid === bookUuid)
        await (await live()).stopSpeaking(store.dispatch)
    },
  })
}

function startGenerationListeners(): void {
  onAction(ttsGenerationRequested, async ({ payload }, { dispatch }) =>
    (await generation()).queueNarration(payload, dispatch),
  )
  onAction(migrationsComplete, async (_, { dispatch }) => {
    deferUntilSettled(() => resumeQueue(dispatch), { minDelayMs: 3000 })
    // The user may listen to the last chapter until then
    for (const { bookUuid } of await getStreamedNarrationJobs()) await nativePlayer.setGrowing(bookUuid, true)
  })
  onAction(ttsGenerationFailed, async ({ payload: { bookUuid } }, store) => {
    const { getNarrationJob } = await import('./jobs.ts')
    // Only a full disk can't store that a job has failed
    if ((await getNarrationJob(bookUuid))?.status !== 'GENERATING') return
    store.dispatch(narrationWaitsForRoom(bookUuid))
    store.dispatch(prepareNoticeToast(NO_ROOM_NOTICE, Date.now(), NO_ROOM_NOTICE_MS))
    do await store.delay(ROOM_CHECK_MS)
    while (((await files.freeSpace()) ?? Infinity) < ROOM_TO_CONTINUE_BYTES)
    await (await generation()).resumeNarration(store.dispatch)
  })
  onAction(ebookDownloadFinished, async ({ payload: { bookUuid } }, { dispatch }) => {
    if ((await narrationOf(bookUuid)).readaloudGenerated)
      await (await newText()).takeNewText(bookUuid, dispatch)
    else
      // Only one copy of a linked book is on the list
      for (const copy of await entryMemberUuidsOf(bookUuid))
        if (await isBookInAutoGenerateList(copy))
          return (await requests()).generateIfEligible(bookUuid, dispatch)
  })
  // The ebook may have been replaced while it was recorded
  onAction(ttsGenerationFinished, async ({ payload }, { dispatch }) =>
    (await newText()).takeNewText(payload.bookUuid, dispatch),
  )
  onAction(listEndpoints.endpoints.addBookToList.matchFulfilled, async ({ meta }, { dispatch }) => {
    const { bookUuid, listUuid } = meta.arg.originalArgs
    if ((await getList(listUuid))?.autoGenerateNarration)
      await (await requests()).generateIfEligible(bookUuid, dispatch)
  })
}

export function startNarrationListeners(): void {
  startSpeakListeners()
  onAction(playbackEnded, async (_, store) => {
    const track = getCurrentTrack(store.getState())
    if (track?.format !== 'readaloud' || !(await narrationLacksEnd(track.bookUuid))) return
    // At the end, the player would start the book again, but more chapters will follow here
    await nativePlayer.anchorTo(track.relativeUri, track.duration)
    // A recording that failed has said why
    const { getNarrationJob } = await import('./jobs.ts')
    const job = await getNarrationJob(track.bookUuid)
    if (job?.status === 'ERROR') return
    // A recording with another voice replaces this one when it is complete
    const advice = job ? 'The book’s page shows the progress.' : 'Choose Generate Audio in the book’s menu.'
    store.dispatch(prepareNoticeToast(`The rest isn’t recorded yet. ${advice}`))
  })
  if (TTS_GENERATION_ENABLED) startGenerationListeners()
  // Independent of the switch, so that a job of another build can be removed
  onAction(ttsGenerationCancelRequested, async ({ payload }, { dispatch }) =>
    (await generation()).coordinatorFor(dispatch).cancel(payload.bookUuid),
  )
  onAction(ttsStreamRequested, async ({ payload }, store) =>
    (await import('./stream.ts')).streamNarration(payload, store),
  )
}
