import { isAnyOf } from '@reduxjs/toolkit'
import { diagnosticLogging, logger } from '#app/core/logging/logger.ts'
import { nativePlayer } from '#app/core/native/native-player.ts'
import { getBookPosition, lastJsPositionWrite } from '#app/database/positions/positions.ts'
import { readBookPositions } from '#app/features/playback/cached-reads.ts'
import {
  audioChapterChanged,
  audioSeeked,
  audioTrackChanged,
  bookOpened,
  isPlayingChanged,
} from '#app/features/playback/playback-slice.ts'
import { getCurrentTrack, getIsPlaying } from '#app/features/playback/selectors.ts'
import { isAtEnd } from '#app/features/positions/place-rules.ts'
import { followPlace, type Store } from '#app/features/positions/places.ts'
import { flushRecordedPositions } from '#app/features/positions/recorded-positions.ts'
import { readLastPlace, seedLinkedEbookBeforeOpen } from '#app/features/positions/sibling-seeds.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { enrichLocatorWithAudioCoords } from '#app/lib/publication/audio-coordinates.ts'
import { isAudioLocator } from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { Clip } from '#app/lib/publication/manifests.ts'
import {
  appBackgrounded,
  appForegrounded,
  isPlayerMove,
  playbackEnded,
  playerClipChanged,
  positionStored,
  progressSyncedFromICloud,
} from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import type { RootState } from '#app/store/types.ts'
import { noteSpoken } from './linked-seek.ts'
import { heardSentenceRowLocator, linkedHighlightForClip } from './sentences.ts'
import {
  linkedReadalongClipsAdded,
  linkedReadalongSentenceChanged,
  linkedReadalongSentenceCleared,
  linkedReadalongStopped,
  linkedSearchChanged,
} from './slice.ts'

/*
 * Highlights the spoken sentence, and stores it as the ebook's position at pauses and similar moments, not after every
 * sentence.
 */

/** An audiobook, and the ebook that follows it. */
export type Pair = { audio: string; ebook: string }
const memory: { heard: (Pair & { sentence: Locator }) | null; writtenKey: string | null } = {
  heard: null,
  writtenKey: null,
}

/**
 * Pairs the first sentence after a start or a jump with its second. A browser's page that is closed while the voice reads
 * can't store the last one, and the ebook then opens by this pair.
 */
async function noteFirstHeard(store: Store, { audio, ebook: bookUuid }: Pair, clip: Clip, sentence: Locator) {
  const pages = await readBookPositions(store.dispatch, { bookUuid, format: 'ebook' })
  const second = { relativeUri: clip.relativeUrl, seconds: clip.start }
  await noteSpoken(store, audio, heardSentenceRowLocator(sentence, pages), second)
}

/** Returns the session's books while its audiobook is in the player, else null. */
function getFollowedPair(state: RootState): Pair | null {
  const { status, audioBookUuid: audio, ebookBookUuid: ebook } = state.linkedReadalong
  return status !== 'idle' && audio && ebook && getCurrentTrack(state)?.bookUuid === audio
    ? { audio, ebook }
    : null
}
const highlightFor = (clip: Clip | null, state: RootState) =>
  linkedHighlightForClip(clip, state.linkedReadalong, getCurrentTrack(state)?.bookUuid)

async function writeHeard({ dispatch }: Store, event: string): Promise<void> {
  if (!memory.heard) return
  const { audio, ebook: bookUuid, sentence } = memory.heard
  const key = [bookUuid, sentence.href, sentence.locations?.progression, sentence.text?.highlight].join('|')
  if (key === memory.writtenKey) return
  memory.writtenKey = key
  try {
    // The player's own record of this moment contains only the second
    await flushRecordedPositions(event)
    const at = (await getBookPosition(audio))?.timestamp ?? Date.now()
    const locator = heardSentenceRowLocator(
      sentence,
      await readBookPositions(dispatch, { bookUuid, format: 'ebook' }),
    )
    // A book with both formats has one position, which contains the sentence and the second
    const heard = audio === bookUuid ? await nativePlayer.getPlaybackSnapshot() : null
    const track = heard?.currentTrack
    await followPlace(
      {
        from: { bookUuid: audio, at },
        bookUuid,
        locator: track ? enrichLocatorWithAudioCoords(locator, track.relativeUri, heard.position) : locator,
      },
      'text',
    )
    // Other devices need the page as well
    dispatch(positionStored({ bookUuid: audio, urgent: true }))
    logger.debug('[linkedFollowWrite] wrote', { bookUuid, event })
  } catch (error) {
    memory.writtenKey = null
    logger.warn('[linkedFollowWrite] write failed', { bookUuid, error: errorText(error) })
  }
}

/**
 * Call this when the player has moved to where a place in the text is spoken. The place counts as heard until a sentence
 * is recognised there. Without this, a pause before that would put the ebook at the same share of the book as the audio,
 * which can be chapters away.
 */
export async function noteHeard(store: Store, pair: Pair, sentence: Locator): Promise<void> {
  memory.heard = { ...pair, sentence }
  if (!getIsPlaying(store.getState())) await writeHeard(store, 'chosen')
}

async function describeRow(bookUuid: string) {
  const row = await getBookPosition(bookUuid)
  if (!row) return { bookUuid, row: 'none' }
  const { progression = null, totalProgression = null, fragments } = row.locator.locations ?? {}
  const write = lastJsPositionWrite(bookUuid)
  return {
    bookUuid,
    href: row.locator.href,
    progression,
    totalProgression,
    fragment: fragments?.[0] ?? null,
    timestamp: row.timestamp,
    settledAt: row.settledAt,
    writer: write && write.at >= row.timestamp - 1000 ? write.who : 'native',
    jsWriteAt: write?.at ?? null,
  }
}

async function logPause(): Promise<void> {
  if (!memory.heard) return
  const [audio, ebook] = await Promise.all([describeRow(memory.heard.audio), describeRow(memory.heard.ebook)])
  logger.info('[linkedFollowWrite] paused', { at: Date.now(), audio, ebook })
}

/** No clips arrive while the app is in the background. */
async function catchUp(store: Store): Promise<void> {
  const pair = getFollowedPair(store.getState())
  if (!pair) return
  const locator = highlightFor(await nativePlayer.getCurrentClip().catch(() => null), store.getState())
  let via = 'sentence'
  if (locator) {
    store.dispatch(linkedReadalongSentenceChanged({ locator }))
    memory.heard = { ...pair, sentence: locator }
    await writeHeard(store, 'foreground')
  } else if (memory.heard && store.getState().playback.isBetweenSentences) {
    // The page stays at the last sentence until the next one
    via = 'already there'
  } else {
    if (store.getState().linkedReadalong.locator) store.dispatch(linkedReadalongSentenceCleared())
    via = (await seedLinkedEbookBeforeOpen(store.dispatch, pair.ebook)) ? 'share' : 'already there'
  }
  logger.info('[linkedFollowWrite] caught up on return', { via })
}

/** Shows the sentence at which the player is paused, once it is recognised. A page that was read since is newer. */
async function showSought(store: Store): Promise<void> {
  const { linkedReadalong, playback } = store.getState()
  const pair = getFollowedPair(store.getState())
  if (!pair || linkedReadalong.locator || playback.isPlaying) return
  const [clip, soughtAt, last] = await Promise.all([
    nativePlayer.getCurrentClip(),
    nativePlayer.getHeardAt(),
    readLastPlace(pair.audio),
  ])
  // A finished book is at its end, but the player has gone back to the beginning
  const isHeard = isAudioLocator(last?.locator) && !isAtEnd(last?.locator)
  if (clip && (isHeard || soughtAt > (last?.at ?? 0))) store.dispatch(playerClipChanged({ clip }))
}

export function startFollowWriteListeners(): void {
  onAction(linkedReadalongClipsAdded, (_action, store) => showSought(store))
  onAction(playerClipChanged, async ({ payload: { clip } }, store) => {
    const locator = highlightFor(clip, store.getState())
    if (!locator) return
    const isFirst = !store.getState().linkedReadalong.locator
    if (isFirst && diagnosticLogging())
      logger.debug(`[linkedReadalong] highlight ${clip.fragmentId} in ${locator.href}`)
    store.dispatch(linkedReadalongSentenceChanged({ locator }))
    const pair = isFirst && getFollowedPair(store.getState())
    if (pair) await noteFirstHeard(store, pair, clip, locator)
  })
  // Without a sentence, the ebook shows its stored place, such as the one to which another device has read on
  onAction(isAnyOf(audioSeeked, playbackEnded, progressSyncedFromICloud), (action, store) => {
    const { locator, audioBookUuid, ebookBookUuid } = store.getState().linkedReadalong
    const isOfOtherBook =
      progressSyncedFromICloud.match(action) &&
      ![audioBookUuid, ebookBookUuid].includes(action.payload.bookUuid)
    if (locator && !isOfOtherBook) store.dispatch(linkedReadalongSentenceCleared())
  })
  // The listener moves elsewhere: the previous sentence is no longer the ebook's position. The player tells of a new
  // chapter before it tells of the seek
  onAction(isAnyOf(linkedReadalongSentenceCleared, linkedSearchChanged, isPlayerMove), () => {
    memory.heard = null
  })
  onAction(linkedReadalongSentenceChanged, ({ payload }, store) => {
    const pair = getFollowedPair(store.getState())
    if (pair) memory.heard = { ...pair, sentence: payload.locator }
  })
  onAction(
    isAnyOf(
      isPlayingChanged,
      audioChapterChanged,
      audioTrackChanged,
      appBackgrounded,
      bookOpened,
      linkedReadalongStopped,
    ),
    async (action, store) => {
      if (isPlayingChanged.match(action)) {
        if (action.payload.isPlaying) return
        await writeHeard(store, 'pause')
        await logPause().catch((error: unknown) =>
          logger.debug('[linkedFollowWrite] pause log failed', error),
        )
      } else if (bookOpened.match(action)) {
        const written = action.payload.bookUuid !== memory.heard?.audio && writeHeard(store, 'switch')
        const { linkedReadalong, playback } = store.getState()
        // The ebook opens at its stored place, which may be newer than the sentence at the last pause
        if (linkedReadalong.locator && !playback.isPlaying) store.dispatch(linkedReadalongSentenceCleared())
        await written
      } else if (linkedReadalongStopped.match(action)) {
        // Cleared before the write ends, because a new session may begin during it
        const written = writeHeard(store, 'stop')
        Object.assign(memory, { heard: null, writtenKey: null })
        await written
      } else if (appBackgrounded.match(action)) await writeHeard(store, 'background')
      else if (getIsPlaying(store.getState())) await writeHeard(store, 'chapter')
    },
  )
  onAction(appForegrounded, (_action, store) =>
    catchUp(store).catch((error: unknown) =>
      logger.warn('[linkedFollowWrite] catch-up on return failed', errorText(error)),
    ),
  )
}
