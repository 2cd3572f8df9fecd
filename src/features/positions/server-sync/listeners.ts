import { bookOpened, isPlayingChanged } from '#app/features/playback/bookshelf-slice.ts'
import {
  getAudioBookUuid,
  getCurrentlyPlayingBookUuid,
  getIsPlaying,
} from '#app/features/playback/selectors.ts'
import type { Store } from '#app/features/positions/position-writes.ts'
import { flushRecordedPositions } from '#app/features/positions/recorded-positions.ts'
import {
  appBackgrounded,
  appForegrounded,
  ebookDownloadFinished,
  progressSyncedFromICloud,
  voduroSessionEnded,
} from '#app/store/actions.ts'
import { startAppListening } from '#app/store/listening.ts'
import { type PulledMove, syncServerProgress } from './sync-engine.ts'

export const announceMove = ({ label, ...move }: PulledMove) =>
  progressSyncedFromICloud({ ...move, deviceName: label })

async function pullAndAnnounce({ dispatch, getState }: Store, bookUuid: string | null): Promise<void> {
  if (!bookUuid) return
  await flushRecordedPositions('open')
  const move = await syncServerProgress(bookUuid, { openBookUuid: bookUuid })
  if (move && getCurrentlyPlayingBookUuid(getState()) === bookUuid) dispatch(announceMove(move))
}

async function push(bookUuid: string | null): Promise<void> {
  if (!bookUuid) return
  await flushRecordedPositions('pause')
  await syncServerProgress(bookUuid, { pull: false })
}

export function startServerProgressListeners(): void {
  startAppListening({
    actionCreator: bookOpened,
    effect: ({ payload }, store) => pullAndAnnounce(store, payload.bookUuid),
  })
  // an ebook that is fetched as it opens had no chapters to put the server's place in
  startAppListening({
    actionCreator: ebookDownloadFinished,
    async effect({ payload: { bookUuid } }, store) {
      if (getCurrentlyPlayingBookUuid(store.getState()) === bookUuid) await pullAndAnnounce(store, bookUuid)
    },
  })
  startAppListening({
    actionCreator: appForegrounded,
    effect: (_action, store) => pullAndAnnounce(store, getCurrentlyPlayingBookUuid(store.getState())),
  })
  startAppListening({
    predicate: (action, _state, before) =>
      isPlayingChanged.match(action) && !action.payload.isPlaying && getIsPlaying(before),
    effect: (_action, store) => push(getAudioBookUuid(store.getState())),
  })
  startAppListening({ actionCreator: voduroSessionEnded, effect: ({ payload }) => push(payload.bookUuid) })
  startAppListening({
    actionCreator: appBackgrounded,
    effect: (_action, store) => push(getCurrentlyPlayingBookUuid(store.getState())),
  })
}
