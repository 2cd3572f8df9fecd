import { isAnyOf, type UnknownAction } from '@reduxjs/toolkit'
import { noop } from 'es-toolkit/function'
import { deferUntilSettled } from '#app/core/idle.ts'
import { logger } from '#app/core/logging/logger.ts'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'
import { getBookPosition } from '#app/database/positions/positions.ts'
import { COMPLETION_THRESHOLD, parseTotalProgression } from '#app/database/shelves/completion.ts'
import { getBookStatus } from '#app/database/shelves/statuses.ts'
import { isReaderJump } from '#app/features/narration/speak/slice.ts'
import { readBook } from '#app/features/playback/cached-reads.ts'
import { opensText } from '#app/features/playback/open-request.ts'
import {
  audioChapterChanged,
  audioPositionChanged,
  audioSeeked,
  audioTrackChanged,
  bookOpened,
  isPlayingChanged,
} from '#app/features/playback/playback-slice.ts'
import {
  getAudioBookUuid,
  getCurrentTrack,
  getHeldBook,
  getIsAudioLoading,
} from '#app/features/playback/selectors.ts'
import {
  linkedReadalongClipsAdded,
  linkedReadalongStarted,
  linkedReadalongStopped,
} from '#app/features/readalong/slice.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { isAudioLocator } from '#app/lib/publication/locator-fractions.ts'
import {
  appBackgrounded,
  bookDoubleTapped,
  migrationsComplete,
  miniPlayerSliderChapterPositionChanged,
  voduroSessionEnded,
} from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import type { RootState } from '#app/store/types.ts'
import { noteJump, recordLeftSpot, settlePlace, type Store } from './places.ts'
import { positionEvents as events } from './position-events.ts'
import { moveUnderway } from './position-writes.ts'
import { flushRecordedPositions } from './recorded-positions.ts'
import {
  onAligned,
  onAudioTick,
  onBackground,
  onChapterChanged,
  onImmersive,
  onJump,
  onOpen,
  onPlayingChanged,
  onVoduroEnded,
  type SettleRequest,
} from './settle-rules.ts'
import { findLastReadCopy } from './sibling-seeds.ts'
import { reconcileStatusWithUsage } from './usage-status.ts'

/* Settles positions after events that end a stay there. The reader's own pages are handled by `movePlace`. */

function jump(bookUuid: string | null): SettleRequest[] {
  if (!bookUuid) return []
  noteJump(bookUuid)
  return onJump(events, bookUuid)
}

export const isJump = isAnyOf(isReaderJump, miniPlayerSliderChapterPositionChanged, bookDoubleTapped)
const isChapterChange = isAnyOf(audioChapterChanged, audioTrackChanged)

function applyEvent(action: UnknownAction, state: RootState): SettleRequest[] {
  const audio = getAudioBookUuid(state)
  if (audioPositionChanged.match(action)) {
    const duration = getCurrentTrack(state)?.duration ?? 0
    return audio
      ? onAudioTick(events, audio, duration > 0 ? Math.min(1, action.payload.position / duration) : null)
      : []
  }
  if (isJump(action)) {
    const { bookUuid } = action.payload
    const left = getHeldBook(state, bookUuid)?.position?.locator
    const { tentative, lastFraction } = events.settle.get(bookUuid) ?? {}
    // The page was read, but the history only contains those that have settled
    if (left && tentative && parseTotalProgression(left) === lastFraction)
      void recordLeftSpot(bookUuid, left).catch(noop)
    return jump(bookUuid)
  }
  // The player also seeks when it loads a book
  if (audioSeeked.match(action)) return getIsAudioLoading(state) ? [] : jump(audio)
  if (isChapterChange(action)) return onChapterChanged(events, audio)
  if (bookOpened.match(action)) {
    const { bookUuid } = action.payload
    noteJump(bookUuid, 0)
    return onOpen(events, bookUuid, opensText(action.payload) ? 'text' : 'audio')
  }
  if (isPlayingChanged.match(action)) {
    events.audio = audio ?? events.audio
    return onPlayingChanged(events, action.payload.isPlaying)
  }
  if (voduroSessionEnded.match(action))
    return onVoduroEnded(events, action.payload.reason, action.payload.bookUuid)
  if (linkedReadalongStarted.match(action))
    return onImmersive(events, { audio: action.payload.audioBookUuid, ebook: action.payload.ebookBookUuid })
  if (linkedReadalongClipsAdded.match(action)) return onAligned(events)
  return linkedReadalongStopped.match(action) ? onImmersive(events, null) : onBackground(events)
}

/**
 * Completes what the last page may have left undone when it closed: a page that was just turned, a book that had just
 * ended, or was begun and never paused.
 */
async function settleLastBook({ dispatch, getState }: Store): Promise<void> {
  await flushRecordedPositions('launch')
  const bookUuid = await findLastReadCopy()
  if (!bookUuid) return
  const opened = getState().playback.lastOpened?.bookUuid
  // After a reload, its reader is opening again, perhaps beside its audio
  if (opened && (await entryMemberUuidsOf(bookUuid)).includes(opened)) events.openText ??= bookUuid
  await settlePlace({ bookUuid, reason: 'close' })
  const [book, row] = await Promise.all([readBook(dispatch, bookUuid), getBookPosition(bookUuid)])
  // Also when only a linked copy is finished
  if (!row || book?.status?.name === 'Completed') return
  // The user may have set another status since
  if (((await getBookStatus(bookUuid))?.setAt ?? 0) >= row.timestamp) return
  const fraction = parseTotalProgression(row.locator)
  // The last pages of a text finish it as they are turned. If they haven't, the user has only jumped there, which a place
  // that an earlier version stored doesn't say
  if (!isAudioLocator(row.locator) && (fraction ?? 0) >= COMPLETION_THRESHOLD) return
  await reconcileStatusWithUsage(dispatch, bookUuid, fraction, row.locator)
}

export function startSettleListeners(): void {
  onAction(
    migrationsComplete,
    (_action, store) =>
      void deferUntilSettled(() =>
        settleLastBook(store).catch((error: unknown) =>
          logger.warn('[settledPosition] last book not settled', errorText(error)),
        ),
      ),
  )
  onAction(
    isAnyOf(
      audioPositionChanged,
      isJump,
      audioSeeked,
      isChapterChange,
      bookOpened,
      isPlayingChanged,
      voduroSessionEnded,
      linkedReadalongStarted,
      linkedReadalongClipsAdded,
      linkedReadalongStopped,
      appBackgrounded,
    ),
    async (action, store) => {
      const requests = applyEvent(action, store.getState())
      await Promise.all(requests.map((request) => settlePlace(request, moveUnderway(request.bookUuid))))
    },
  )
}
