import { TimeoutError } from 'es-toolkit/error'
import { withTimeout } from 'es-toolkit/promise'
import { getLinkedReadalongMapUrl, getLocalBookExtractedUrl } from '#app/core/files/storage-layout.ts'
import { logger } from '#app/core/logging/logger.ts'
import { isPausedSince, nativePlayer } from '#app/core/native/native-player.ts'
import { anonId, trail } from '#app/core/reporting/repro-trail.ts'
import { recordSpot } from '#app/database/positions/position-history.ts'
import { noteHeardPage } from '#app/database/positions/positions.ts'
import { readBook } from '#app/features/playback/cached-reads.ts'
import { getBookDuration, getTracks } from '#app/features/playback/selectors.ts'
import type { Store } from '#app/features/positions/places.ts'
import { projectSpotInto } from '#app/features/positions/project-spot.ts'
import { trackKeyOf } from '#app/features/transcripts/chunks.ts'
import { findLinkedEbookFor } from '#app/features/transcripts/linked-ebook.ts'
import { getSpokenLanguage } from '#app/features/transcripts/queries.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import {
  audioLocatorAtTrackTime,
  audioSeekOf,
  locatorFraction,
} from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { placeAfter } from '#app/platform/player/places.ts'
import { linkedReadalongNative } from '#app/platform/speech/recognition.ts'
import { prepareNoticeToast } from '#app/store/undo-toast.ts'
import {
  audiobookSecondsAt,
  bookSecondsAt,
  locateQueryFor,
  SENTENCE_SEEK_NUDGE,
  tracksOf,
} from './linked-seek-rules.ts'

const LOOKUP_TIMEOUT_MS = 2000
/** Before a longer move, the old position is saved. */
const KEEP_SPOT_BEFORE_MOVE_SECONDS = 120
const STAY_MS = 5000

export type SeekTarget = { relativeUri: string; seconds: number }

function seekTargetFor(
  tracks: readonly PlayerTrack[],
  { trackKey, start }: { trackKey: string; start: number },
): SeekTarget | null {
  const track = tracks.find(({ uri }) => trackKeyOf(uri) === trackKey)
  return track && Number.isFinite(start) && start >= 0
    ? { relativeUri: track.relativeUri, seconds: start + SENTENCE_SEEK_NUDGE }
    : null
}

const describeTrack = ({ uri, duration }: PlayerTrack) => ({
  audioPath: uri,
  trackKey: trackKeyOf(uri),
  duration,
})

/** The last place that a search has missed in a recording. Nobody needs to search for it again. */
let unrecorded: string | undefined

/**
 * Returns the second at which the audiobook speaks the ebook's sentence, "unrecorded" when it ends before that or begins
 * after it, or null when the device can't align the two in time. Uses the parts that were recognised before; with
 * `searchMs`, it may take that long to recognise others.
 */
export async function findSpoken(
  store: Store,
  ebookBookUuid: string,
  audioBookUuid: string,
  locator: Locator,
  searchMs = 0,
): Promise<SeekTarget | 'unrecorded' | null> {
  const aligner = linkedReadalongNative
  const query = locateQueryFor(locator)
  if (!aligner || !query) return null
  if ((await findLinkedEbookFor(audioBookUuid)) !== ebookBookUuid) return null
  const place = JSON.stringify([audioBookUuid, query])
  if (place === unrecorded) return 'unrecorded'
  const tracks = tracksOf(getTracks(store.getState()), audioBookUuid).map(describeTrack)
  const language = searchMs ? await getSpokenLanguage(audioBookUuid) : undefined
  const fallBack = (reason: string) => {
    trail('locate.fallback', { book: anonId(audioBookUuid), reason })
    return null
  }
  try {
    const files = {
      mapPath: getLinkedReadalongMapUrl(audioBookUuid),
      ebookDir: getLocalBookExtractedUrl(ebookBookUuid, 'ebook'),
    }
    const sentence = await withTimeout(
      () => aligner.locate({ ...files, audioBookUuid, ebookBookUuid, ...query, tracks, language, searchMs }),
      LOOKUP_TIMEOUT_MS + searchMs,
    )
    if (sentence === 'unrecorded') {
      unrecorded = place
      return sentence
    }
    return sentence && (seekTargetFor(getTracks(store.getState()), sentence) ?? fallBack('track-missing'))
  } catch (error) {
    if (error instanceof TimeoutError) {
      logger.warn('[linkedReadalong] sentence lookup timed out')
      return fallBack('lookup-timeout')
    }
    logger.warn('[linkedReadalong] sentence lookup failed', errorText(error))
    return fallBack('lookup-failed')
  }
}

/** Returns null also for a sentence that isn't in the recording. */
export async function linkedSeekTarget(
  ...request: Parameters<typeof findSpoken>
): Promise<SeekTarget | null> {
  const found = await findSpoken(...request)
  return found === 'unrecorded' ? null : found
}

/** Call this when the player goes to the second at which a page is spoken. */
export async function noteSpoken(
  { getState }: Pick<Store, 'getState'>,
  audioBookUuid: string,
  page: Locator,
  { relativeUri, seconds }: SeekTarget,
): Promise<void> {
  const tracks = tracksOf(getTracks(getState()), audioBookUuid)
  const share = locatorFraction(audioLocatorAtTrackTime(tracks, relativeUri, seconds))
  if (share !== null) await noteHeardPage(audioBookUuid, { page, share })
}

export async function readPlayerPlace(bookUuid: string): Promise<SeekTarget | null> {
  const [track, seconds] = await Promise.all([nativePlayer.getCurrentTrack(), nativePlayer.getPosition()])
  return track?.bookUuid === bookUuid && Number.isFinite(seconds)
    ? { relativeUri: track.relativeUri, seconds }
    : null
}

/** Returns null when the player has another book, or doesn't know its position. */
export async function readPlayerBookSeconds(
  bookUuid: string,
  tracks: readonly PlayerTrack[],
): Promise<number | null> {
  const place = await readPlayerPlace(bookUuid).catch(() => null)
  return place && bookSecondsAt(tracks, bookUuid, place.relativeUri, place.seconds)
}

/** In a readaloud a place in the text, which is still known when its recording was deleted or made anew. */
export const readPlayerLocator = async (bookUuid: string): Promise<Locator | null> =>
  (await readPlayerPlace(bookUuid)) && nativePlayer.getCurrentLocator()

/** Returns how far the player is from there, or 0 when it doesn't know. */
async function secondsToMove(
  bookUuid: string,
  tracks: readonly PlayerTrack[],
  { relativeUri, seconds }: SeekTarget,
): Promise<number> {
  const from = await readPlayerBookSeconds(bookUuid, tracks)
  const to = bookSecondsAt(tracks, bookUuid, relativeUri, seconds)
  return from === null || to === null ? 0 : Math.abs(to - from)
}

/** By book, when the text last took the player far away. Who hasn't listened since is still looking for a place. */
const movedAt = new Map<string, number>()
/** Call this before the player leaves its place because of a move in the text. */
export async function keepSpotBeforeMove(
  bookUuid: string,
  tracks: readonly PlayerTrack[],
  target: SeekTarget,
): Promise<void> {
  try {
    if ((await secondsToMove(bookUuid, tracks, target)) <= KEEP_SPOT_BEFORE_MOVE_SECONDS) return
    const hasStayed = (await nativePlayer.getHeardAt()) - (movedAt.get(bookUuid) ?? -Infinity) >= STAY_MS
    movedAt.set(bookUuid, Date.now())
    const locator = hasStayed && (await readPlayerLocator(bookUuid))
    if (locator) await recordSpot({ bookUuid, locator, at: Date.now(), jumpedSinceLast: true })
  } catch (error) {
    logger.warn('[linkedVoduroFollow] history before move failed', { bookUuid, error: errorText(error) })
  }
}

/**
 * Returns about where the loaded audiobook speaks a place of its ebook, for when no sentence was found: by the chapters,
 * else at the same share of the book.
 */
export async function seekTargetNear(
  { dispatch, getState }: Store,
  {
    ebookBookUuid,
    audioBookUuid,
    locator,
  }: { ebookBookUuid: string; audioBookUuid: string; locator: Locator },
): Promise<SeekTarget | null> {
  const tracks = tracksOf(getTracks(getState()), audioBookUuid)
  const target = await readBook(dispatch, audioBookUuid)
  const spot = { sourceBookUuid: ebookBookUuid, sourceLocator: locator, kind: 'audio' } as const
  const place = target && (await projectSpotInto({ ...spot, target, format: 'audiobook' }))
  const seek = place && audioSeekOf(place)
  if (seek && tracks.some(({ relativeUri }) => relativeUri === seek.relativeUri))
    return { relativeUri: seek.relativeUri, seconds: seek.position }
  return seekTargetAt({ getState }, audioBookUuid, locatorFraction(locator))
}

/** Returns the second at a share of the loaded audiobook. */
export function seekTargetAt(
  { getState }: Pick<Store, 'getState'>,
  audioBookUuid: string,
  share: number | null | undefined,
): SeekTarget | null {
  const bookSeconds = audiobookSecondsAt(share, getBookDuration(getState()))
  if (bookSeconds === null) return null
  const tracks = tracksOf(getTracks(getState()), audioBookUuid)
  const { index, seconds } = placeAfter(tracks, { index: 0, seconds: 0 }, bookSeconds)
  return { relativeUri: tracks[index]!.relativeUri, seconds }
}

export const noticeUnrecorded = () => prepareNoticeToast("This passage isn't in the recording.")

/**
 * Moves the player to that place, or leaves it where it is, and plays. Pass the count of pauses from before the search
 * for the place: when Pause was pressed since, the player stays silent.
 */
export async function playAt(
  target: SeekTarget | null,
  pausesBefore = nativePlayer.getPauseCount(),
): Promise<void> {
  if (target) await nativePlayer.seekTo(target.relativeUri, target.seconds)
  if (!(await isPausedSince(pausesBefore))) await nativePlayer.play(false)
}

/** Plays a passage that was chosen in the text. The history leads back to the place that the player leaves. */
export async function playPassage(
  { getState }: Pick<Store, 'getState'>,
  audioBookUuid: string,
  target: SeekTarget | null,
  pausesBefore: ReturnType<typeof nativePlayer.getPauseCount>,
): Promise<void> {
  if (target) await keepSpotBeforeMove(audioBookUuid, getTracks(getState()), target)
  await playAt(target, pausesBefore)
}
