import { isAnyOf } from '@reduxjs/toolkit'
import { noop } from 'es-toolkit/function'
import { logger } from '#app/core/logging/logger.ts'
import { isPausedSince, nativePlayer } from '#app/core/native/native-player.ts'
import { getBookRow } from '#app/database/books/book-query.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'
import { getBookPosition, onPlacesWritten, type PositionRow } from '#app/database/positions/positions.ts'
import { lacksNarration } from '#app/features/narration/queries.ts'
import { playFromHereRequested } from '#app/features/narration/speak/slice.ts'
import { readBook } from '#app/features/playback/cached-reads.ts'
import {
  bookOpened,
  nativePlaybackSnapshotReconciled,
  startSearchChanged,
} from '#app/features/playback/playback-slice.ts'
import {
  getBookDuration,
  getCurrentTrack,
  getCurrentTrackIndex,
  getIsPlaying,
  getTrackCount,
  getTracks,
  isInLastSeconds,
  LAST_SECONDS,
} from '#app/features/playback/selectors.ts'
import type { AudioFormat } from '#app/features/playback/track-records.ts'
import { findNextEpisode } from '#app/features/podcasts/episode-progress.ts'
import { episodeForHref, isShowOver } from '#app/features/podcasts/episode-rules.ts'
import { isAtEnd, type LastPlace } from '#app/features/positions/place-rules.ts'
import type { Store } from '#app/features/positions/places.ts'
import { formatToPutAt, projectPlace } from '#app/features/positions/project-spot.ts'
import { flushRecordedPositions } from '#app/features/positions/recorded-positions.ts'
import { readLastPlace } from '#app/features/positions/sibling-seeds.ts'
import { decideStart, type Start, type StartFacts } from '#app/features/positions/start-rules.ts'
import { bookSecondsAt, tracksOf } from '#app/features/readalong/linked-seek-rules.ts'
import {
  findSpoken,
  keepSpotBeforeMove,
  noteSpoken,
  noticeUnrecorded,
  playAt,
  readPlayerBookSeconds,
  type SeekTarget,
  seekTargetAt,
} from '#app/features/readalong/linked-seek.ts'
import { findLinkedEbookFor } from '#app/features/transcripts/linked-ebook.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { isAudioCoordinate } from '#app/lib/publication/audio-coordinates.ts'
import { isSameChapter } from '#app/lib/publication/hrefs.ts'
import { audioSeekOf, isAudioLocator } from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { getSpeechModelStatus } from '#app/platform/speech/recognition.ts'
import { isListenerMove, migrationsComplete, nextTrackPressed } from '#app/store/actions.ts'
import { onAction, startAppListening } from '#app/store/listening.ts'
import type { AppDispatch, RootState } from '#app/store/types.ts'
import { chapterUnrecorded } from './failures.ts'
import { storedAudioManifest } from './open-context.ts'
import { findStoredSecond } from './start-place.ts'

/* Finds the second at which the loaded audio begins, and plays it from there. A paused player already waits there. */

/** A move of the player that nobody would notice. */
const SAME_SECONDS = 2
/** Who has paused this close to a page goes on from there. */
const NEAR_SECONDS = 30
const END_SECONDS = 2
/** The longest time between a press on Play and the sound. */
const SEARCH_BEFORE_PLAY_MS = 6000

type Session = {
  book: EntryBook
  format: AudioFormat
  tracks: PlayerTrack[]
  /** Where the player is, in seconds of the book. Null if it doesn't know. */
  from: number | null
}

/** Whether the server has added tracks since the last one was heard to its end. */
function hasNewTracks(end: Locator, manifest: AudiobookManifest | null): boolean {
  const tracks = manifest?.readingOrder ?? []
  const { relativeUri, position } = audioSeekOf(end)
  const heard = tracks.findIndex(({ href }) => isSameChapter(href, relativeUri))
  // Another device may have the recording in other files of the same names
  const isOver = Math.abs((tracks[heard]?.duration ?? Infinity) - position) < LAST_SECONDS
  return isOver && heard < tracks.length - 1
}

/** Returns the last place as one in this copy. Where that lacks it, the book stays where it was left. */
async function findPlaceHere(
  { book, format, from }: Pick<Session, 'book' | 'format' | 'from'>,
  last: LastPlace | null,
  row: PositionRow | undefined,
): Promise<Locator | undefined> {
  if (last?.bookUuid === book.uuid) return last.locator
  // A book that is being loaded has taken it over already
  const isCarried = !last || from === null || (row && row.timestamp >= last.at)
  const source = isCarried ? null : await getBookRow(last.bookUuid)
  if (isCarried || !source) return row?.locator
  const read = { book: source, locator: last.locator }
  const target = { ...book, position: row ?? null }
  const place = await projectPlace(read, target, formatToPutAt(read, target, format))
  return place && !place.isMissing ? place.locator : row?.locator
}

/** Reads once what decides where the book begins. `heardAt` is 0 when only the app has put the player at its place. */
async function gatherStartFacts(
  { getState }: Store,
  { book, format, from }: Pick<Session, 'book' | 'format' | 'from'>,
  last: LastPlace | null,
  heardAt: number,
): Promise<StartFacts & { place?: Locator }> {
  const length = getBookDuration(getState())
  const isOver = from !== null && length > 0 && length - from < END_SECONDS
  const unfinished = format === 'readaloud' && book.readaloud?.audioManifest?.metadata?.unfinished
  const row = await getBookPosition(book.uuid)
  const place = await findPlaceHere({ book, format, from }, last, row)
  const isUnrecorded = Boolean(
    unfinished && place && lacksNarration(book.readaloud?.audioManifest, place.href),
  )
  // Also a first page that isn't recorded says so
  const at = last?.at ?? (isUnrecorded ? row?.timestamp : undefined)
  const isEnd = book.podcast
    ? isShowOver(last?.locator, book.audiobook?.manifest?.readingOrder)
    : place !== undefined && isAtEnd(place) && !hasNewTracks(place, storedAudioManifest(book, format))
  return {
    place,
    isPodcast: Boolean(book.podcast),
    last: at === undefined ? null : { at, isEnd, isUnrecorded },
    heardAt: heardAt || null,
    isOver: isOver && !(unfinished && unfinished.lacksEnd),
    isCompleted: book.status?.name === 'Completed',
  }
}

/** Decides for a book that is being loaded. */
export const decideStartOfOpening = async (
  store: Store,
  { book, format, isAsked }: Pick<Session, 'book' | 'format'> & { isAsked: boolean },
): Promise<Start> =>
  decideStart({
    ...(await gatherStartFacts(store, { book, format, from: null }, await readLastPlace(book.uuid), 0)),
    isAsked,
  })

/** Returns where a podcast begins that has no place to resume: it is new, or was heard to the end of its last track. */
export async function findNextEpisodeStart(
  bookUuid: string,
  tracks: readonly PlayerTrack[],
): Promise<SeekTarget | null> {
  const episode = await findNextEpisode(bookUuid)
  const track = episode && tracks.find(({ relativeUri }) => episodeForHref([episode], relativeUri))
  return track ? { relativeUri: track.relativeUri, seconds: episode.positionSeconds } : null
}

/** A book with both formats has one position, which is a page or a second, or contains both. */
const tellsSecond = (place: Locator): boolean =>
  isAudioLocator(place) || !!place.locations?.fragments?.some(isAudioCoordinate)

/** Where the listener was last. The paused player may have followed the reader since. */
let heard: { bookUuid: string; bookSeconds: number } | null = null
/** The second of a page in another copy is only known roughly. Returns where the listener was, if that is near. */
function findHeardNear(
  store: Store,
  { book: { uuid }, tracks }: Session,
  { relativeUri, seconds }: SeekTarget,
): SeekTarget | null {
  const page = bookSecondsAt(tracks, uuid, relativeUri, seconds)
  if (page === null || heard?.bookUuid !== uuid) return null
  const { bookSeconds } = heard
  return Math.abs(page - bookSeconds) < NEAR_SECONDS
    ? seekTargetAt(store, uuid, bookSeconds / getBookDuration(store.getState()))
    : null
}

/**
 * Returns the second of the last place, by the best that is known: its sentence, its chapter or its share of the book.
 * `place` is the same place in this copy. Only a press on Play searches for a sentence that isn't recognised yet, and
 * passes the count of pauses from before.
 */
async function findLastSecond(
  store: Store,
  session: Session,
  last: LastPlace | null,
  place: Locator,
  pausesBefore?: Promise<number>,
): Promise<SeekTarget | 'unrecorded' | null> {
  const { book, format, tracks } = session
  const bookUuid = book.uuid
  const ebookUuid = format === 'audiobook' ? await findLinkedEbookFor(bookUuid) : null
  // A book with both formats has one position, which can contain the second
  const page = last && last.bookUuid === ebookUuid && !tellsSecond(last.locator) ? last.locator : null
  if (page && ebookUuid) {
    let found = await findSpoken(store, ebookUuid, bookUuid, page)
    // Without a speech model, there is nothing to search with, or to show
    if (!found && pausesBefore && (await getSpeechModelStatus()) === 'installed') {
      if (!(await isPausedSince(pausesBefore))) store.dispatch(startSearchChanged({ isSearching: true }))
      found = await findSpoken(store, ebookUuid, bookUuid, page, SEARCH_BEFORE_PLAY_MS)
    }
    if (found && found !== 'unrecorded') await noteSpoken(store, bookUuid, page, found)
    if (found) return found
  }
  const second = await findStoredSecond({ dispatch: store.dispatch, bookUuid, format }, book, tracks, {
    place,
  })
  const isInOtherCopy = last?.bookUuid !== bookUuid
  return (isInOtherCopy && second && findHeardNear(store, session, second)) || second
}

/**
 * Returns where to play, or a null target for where the player is. With `pausesBefore`, Play was pressed: it then also
 * searches for a page that was never heard.
 */
async function findStart(
  store: Store,
  pausesBefore?: Promise<number>,
): Promise<{ start: Start; target: SeekTarget | null }> {
  const here = { start: 'here', target: null } as const
  const track = getCurrentTrack(store.getState())
  if (!track) return here
  const { bookUuid, format } = track
  if (pausesBefore) await flushRecordedPositions('play')
  const book = await readBook(store.dispatch, bookUuid)
  if (!book) return here
  const tracks = tracksOf(getTracks(store.getState()), bookUuid)
  const from = await readPlayerBookSeconds(bookUuid, tracks)
  const session = { book, format, tracks, from }
  const [last, heardAt] = await Promise.all([readLastPlace(bookUuid), nativePlayer.getHeardAt()])
  // When the app opens again, nothing better is known than where the player is
  if (from !== null && (heardAt || heard?.bookUuid !== bookUuid)) heard = { bookUuid, bookSeconds: from }
  const { place, ...facts } = await gatherStartFacts(store, session, last, heardAt)
  const start = decideStart(facts)
  if (start === 'nextEpisode') return { start, target: await findNextEpisodeStart(bookUuid, tracks) }
  if (start === 'beginning')
    return { start, target: tracks[0] ? { relativeUri: tracks[0].relativeUri, seconds: 0 } : null }
  // Where only the app has put the player, the book's place counts
  const isLeft = start === 'last' || (start === 'here' && !heardAt)
  if (!place || !isLeft) return { start, target: null }

  const found = await findLastSecond(store, session, last, place, pausesBefore)
  if (found === 'unrecorded' && pausesBefore) store.dispatch(noticeUnrecorded())
  // After the app was closed, the player may only be near the page, and not where it was last heard
  const heardPage = found === 'unrecorded' && !heardAt ? (await getBookPosition(bookUuid))?.heardPage : null
  const target = found === 'unrecorded' ? seekTargetAt(store, bookUuid, heardPage?.share) : found
  const to = target && bookSecondsAt(tracks, bookUuid, target.relativeUri, target.seconds)
  if (!target || from === null || to === null || Math.abs(to - from) < SAME_SECONDS) return here
  await keepSpotBeforeMove(bookUuid, tracks, target)
  logger.info("[linkedPlay] playing from the book's place", {
    bookUuid,
    from: Math.round(from),
    to: Math.round(to),
    readIn: last?.bookUuid,
  })
  return { start, target }
}

/**
 * Moves the paused player to where Play will begin. Who has heard the end of a book stays there, and can skip back from it.
 */
export async function movePausedPlayer(store: Store): Promise<void> {
  const isPaused = () => !getIsPlaying(store.getState()) && !isStartPrepared()
  if (!isPaused()) return
  const seeksBefore = await nativePlayer.getSeekCount()
  const { start, target } = await findStart(store)
  const hasHeardEnd = isInLastSeconds(store.getState()) && (await nativePlayer.getHeardAt()) > 0
  if (!target || start === 'nextEpisode' || (start === 'beginning' && hasHeardEnd)) return
  if (isPaused() && (await nativePlayer.getSeekCount()) === seeksBefore)
    await nativePlayer.anchorTo(target.relativeUri, target.seconds)
}

/** How often the user has chosen where the loaded audio plays, in the player, the text or on the book's page. */
let choices = 0
function isPlaceChosen(action: unknown, state: RootState): boolean {
  // Nothing comes after the last track
  if (nextTrackPressed.match(action)) return getCurrentTrackIndex(state) < getTrackCount(state) - 1
  // To follow another device to a new episode, the app also opens a book at a place, but doesn't play it
  if (bookOpened.match(action)) return action.payload.autoPlay && action.payload.seekToHref !== undefined
  return isListenerMove(action) || playFromHereRequested.match(action)
}

/**
 * A paused player stands where Play will begin, so that the mini player shows it and one can skip from there. It moves
 * whenever another place of its book is stored: a page that is read in an ebook, a place from a server, another device or
 * the history, or the start of a book that is marked as finished or unread.
 */
export function startPausedPlayerListeners(dispatch: AppDispatch): void {
  let moved = Promise.resolve()
  let isWaiting = false
  /** Pages can be turned faster than the player finds them: then it follows only the last one. */
  function move(store: Store) {
    if (isWaiting) return
    isWaiting = true
    moved = moved.then(() => {
      isWaiting = false
      return movePausedPlayer(store).catch(noop)
    })
  }
  const follow = (rows: PositionRow[]) => async (_dispatch: AppDispatch, getState: () => RootState) => {
    const bookUuid = getCurrentTrack(getState())?.bookUuid
    if (!bookUuid || getIsPlaying(getState())) return
    const copies = await entryMemberUuidsOf(bookUuid)
    if (rows.some((row) => copies.includes(row.bookUuid))) move({ dispatch, getState })
  }
  onPlacesWritten((rows) => void dispatch(follow(rows)))
  // What was stored while the app was closed, or in the background. The player is back before the library knows which
  // books are copies of each other
  let isLibraryOpen = false
  onAction(isAnyOf(migrationsComplete, nativePlaybackSnapshotReconciled), (action, store) => {
    isLibraryOpen ||= migrationsComplete.match(action)
    if (isLibraryOpen) move(store)
  })
  startAppListening({
    predicate: isPlaceChosen,
    effect() {
      choices++
    },
  })
}

/** How many starts still look for their place. A search for another one would end theirs. */
let inPreparation = 0
export const isStartPrepared = (): boolean => inPreparation > 0
/** The number of the latest start, which replaces those before it. */
let lastStart = 0

/**
 * Plays the loaded book where it goes on, unless Pause is pressed or another book is loaded first. `beforehand` ends when
 * all that may tell a newer place has answered.
 */
export async function beginPlaying(
  store: Store,
  {
    automaticRewind,
    pausesBefore = nativePlayer.getPauseCount(),
    beforehand,
  }: {
    automaticRewind: boolean
    pausesBefore?: Promise<number>
    beforehand?: () => Promise<unknown>
  },
): Promise<void> {
  const loaded = () => getCurrentTrack(store.getState())?.bookUuid
  const bookUuid = loaded()
  const isRevoked = async () => loaded() !== bookUuid || (await isPausedSince(pausesBefore))
  await beforehand?.().catch(noop)
  if (await isRevoked()) return
  const choicesBefore = choices
  const thisStart = ++lastStart
  inPreparation++
  const { start, target } = await findStart(store, pausesBefore)
    .catch((error: unknown) => {
      logger.warn('[linkedPlay] place check failed; playing as is', errorText(error))
      return { start: 'here', target: null } as const
    })
    .finally(() => inPreparation--)
  try {
    // Finding the page can take seconds, in which Play can be pressed again
    if (thisStart < lastStart || (await isRevoked())) return
    // Another place that was chosen meanwhile is newer
    if (choices > choicesBefore) await playAt(null, pausesBefore)
    else if (start === 'notRecorded' && bookUuid) store.dispatch(chapterUnrecorded(bookUuid))
    else await (target ? playAt(target, pausesBefore) : nativePlayer.play(automaticRewind))
  } finally {
    // Otherwise the sound ends what Play/Pause shows, or the later start does
    if (thisStart === lastStart && !getIsPlaying(store.getState()))
      store.dispatch(startSearchChanged({ isSearching: false }))
  }
}
