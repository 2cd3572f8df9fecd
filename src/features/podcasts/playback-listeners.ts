import { isAnyOf } from '@reduxjs/toolkit'
import { logger } from '#app/core/logging/logger.ts'
import { nativePlayer } from '#app/core/native/native-player.ts'
import { canDownloadNow } from '#app/core/network-policy.ts'
import { getBookPreferences, updateBookPreference } from '#app/database/book-preferences.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { downloadSourceIsOn, getDownloadSources } from '#app/database/storage/download-sources.ts'
import { LAST_REPORT_SECONDS, playbackClock } from '#app/features/playback/playback-clock.ts'
import {
  audioPositionChanged,
  audioTrackChanged,
  bookOpened,
  isPlayingChanged,
  nativePlaybackSnapshotReconciled,
  sleepTimerChapterSet,
  sleepTimerSet,
  sleepTimerUntilSet,
} from '#app/features/playback/playback-slice.ts'
import { syncErrorMessage } from '#app/lib/error-text.ts'
import { hasPassed } from '#app/lib/has-passed.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { absSyncEndpoints } from '#app/services/audiobookshelf/sync-endpoints.ts'
import { nextTrackPressed, playbackEnded, playerTrackChanged, prevTrackPressed } from '#app/store/actions.ts'
import { onAction, startAppListening } from '#app/store/listening.ts'
import type { RootState } from '#app/store/types.ts'
import { requestEpisodeDownloads, type StoreAccess } from './endpoints.ts'
import { queueProgressWork, storeEpisodeProgress } from './episode-progress.ts'
import { getEpisodeProgress, getPodcastEpisodes, type PodcastEpisodeRecord } from './episode-queries.ts'
import { EPISODE_PROGRESS_WRITE_MS, episodeForHref, episodeResumeSeconds } from './episode-rules.ts'
import {
  playDownloadDecision,
  playDownloadKey,
  rememberedSleepTimer,
  type SleepTimerChoice,
  sleepTimerToArm,
} from './playback-rules.ts'
import { getPodcast } from './queries.ts'

/* What happens only while a podcast show plays. Failures are only logged, so that they can't disturb playback. */

const EPISODE_LIST_TTL_MS = 5 * 60_000
/** The player moves to another track within this time. */
const STEP_MS = 1000

const showAnswers = new Map<string, boolean>()
/** Returns whether the book is a podcast show. Asks the database once per book. */
async function isShow(bookUuid: string): Promise<boolean> {
  if (!showAnswers.has(bookUuid)) showAnswers.set(bookUuid, (await getPodcast(bookUuid)) !== null)
  return showAnswers.get(bookUuid)!
}
const mayBeEpisode = (track: PlayerTrack | null | undefined): track is PlayerTrack =>
  track?.format === 'audiobook' && showAnswers.get(track.bookUuid) !== false

/** Downloads the playing episode if the settings say so. Returns false when that must be decided again later. */
async function downloadPlayingEpisode(
  store: StoreAccess,
  { bookUuid, relativeUri }: PlayerTrack,
): Promise<boolean> {
  if (!(await isShow(bookUuid))) return true
  const [{ podcasts, network }, episodes, sources] = await Promise.all([
    getPreferences(),
    getPodcastEpisodes(bookUuid),
    getDownloadSources([bookUuid]),
  ])
  const episode = episodeForHref(episodes, relativeUri)
  const source = sources.get(bookUuid)
  const podcastsOn = podcasts.enabled
  const decision = playDownloadDecision({
    episode,
    podcastsOn,
    sourceOn: !!source && downloadSourceIsOn(source, { podcastsOn }),
    networkAllows: canDownloadNow(network).allowed,
  })
  if (decision !== 'download' || !episode) return decision === 'done'
  const refusal = await requestEpisodeDownloads(store, {
    bookUuid,
    episodeIds: [episode.episodeId],
    origin: 'needed',
  })
  if (refusal)
    logger.info('[podcasts] download while streaming held back', {
      bookUuid,
      reason: refusal.code ?? refusal.error,
    })
  return true
}

export function startEpisodeDownloadListener(): void {
  const handledKeys = new Set<string>()
  onAction(
    isAnyOf(isPlayingChanged, audioTrackChanged, nativePlaybackSnapshotReconciled),
    async (_action, store) => {
      const { isPlaying, currentTrack: track } = store.getState().playback
      if (!isPlaying || !mayBeEpisode(track)) return
      const key = playDownloadKey(track.bookUuid, track.relativeUri)
      if (handledKeys.has(key)) return
      handledKeys.add(key)
      try {
        if (!(await downloadPlayingEpisode(store, track))) handledKeys.delete(key)
      } catch (error) {
        handledKeys.delete(key)
        logger.warn('[podcasts] download while streaming failed', {
          bookUuid: track.bookUuid,
          error: syncErrorMessage(error),
        })
      }
    },
  )
}

export function startEpisodeProgressListeners(): void {
  const episodeLists = new Map<string, { at: number; episodes: PodcastEpisodeRecord[] }>()
  const lastWrites = new Map<string, number>()
  /** Where the listener has just sent the player: to an episode, or to the one beside. */
  let chosen: { at: number; relativeUri?: string } | null = null

  async function findEpisode({ bookUuid, relativeUri }: PlayerTrack, now: number) {
    const held = episodeLists.get(bookUuid)
    const known =
      held && !hasPassed(EPISODE_LIST_TTL_MS, held.at, now) && episodeForHref(held.episodes, relativeUri)
    if (known) return known
    const episodes = await getPodcastEpisodes(bookUuid)
    episodeLists.set(bookUuid, { at: now, episodes })
    return episodeForHref(episodes, relativeUri)
  }

  async function write(track: PlayerTrack, positionSeconds: number) {
    const { bookUuid, duration: trackSeconds } = track
    const at = Date.now()
    const episode = (await isShow(bookUuid)) && (await findEpisode(track, at))
    const heard = { positionSeconds, at, trackSeconds }
    if (episode && (await storeEpisodeProgress(bookUuid, episode.episodeId, heard)))
      lastWrites.set(bookUuid, at)
  }

  /** Continues a partly played episode to which the player moves. It would start it over. */
  async function resumeNext(track: PlayerTrack, { getState }: StoreAccess) {
    const { bookUuid, relativeUri } = track
    const episode = (await isShow(bookUuid)) && (await findEpisode(track, Date.now()))
    const stored = episode && (await getEpisodeProgress(bookUuid, episode.episodeId))
    const seconds = stored ? episodeResumeSeconds(stored) : 0
    // Next may have been pressed again
    const isStillThere = getState().playback.currentTrack?.relativeUri === relativeUri
    if (seconds > 0 && isStillThere) await nativePlayer.seekTo(relativeUri, seconds)
  }

  function record(track: PlayerTrack | null, positionSeconds: number) {
    // While a show loads, the player is briefly at the start of its first episode, which must keep its progress
    if (!mayBeEpisode(track) || positionSeconds < 1) return
    // In turn, because a pause right after the end must find the episode finished
    queueProgressWork('episode progress write', () => write(track, positionSeconds))
  }

  onAction(audioPositionChanged, ({ payload }, store) => {
    const track = store.getState().playback.currentTrack
    if (!mayBeEpisode(track) || !hasPassed(EPISODE_PROGRESS_WRITE_MS, lastWrites.get(track.bookUuid))) return
    lastWrites.set(track.bookUuid, Date.now())
    record(track, payload.position)
  })
  // The player has moved on, was closed, or gets another book
  startAppListening({
    predicate: (_action, { playback }, { playback: before }) =>
      playback.currentTrack?.relativeUri !== before.currentTrack?.relativeUri,
    effect(_action, store) {
      const before = store.getOriginalState().playback
      const { positionAnchor, currentTrack: track, isPlaying } = store.getState().playback
      const last = before.currentTrack
      if (!last) return
      // Next was pressed for the book that is left
      if (!track) chosen = null
      const left =
        before.positionAnchor === positionAnchor
          ? playbackClock.getPosition()
          : playbackClock.getPositionBeforeAnchor()
      record(last, left)
      const wentOn = isPlaying && positionAnchor.seconds < 1 && left > last.duration - LAST_REPORT_SECONDS
      if (wentOn && mayBeEpisode(track) && track.bookUuid === last.bookUuid)
        queueProgressWork('continuing the next episode', () => resumeNext(track, store))
    },
  })
  onAction(isAnyOf(nextTrackPressed, prevTrackPressed), () => {
    chosen = { at: Date.now() }
  })
  onAction(playerTrackChanged, ({ payload: { relativeUri, position, follows } }) => {
    // In the player's list, an episode is a chapter that begins at its start
    chosen = position === 0 && !follows ? { at: Date.now(), relativeUri } : null
  })
  onAction(audioTrackChanged, ({ payload: { track } }, store) => {
    if (!chosen || hasPassed(STEP_MS, chosen.at) || !mayBeEpisode(track)) return
    // A show that is loaded again for a new episode is briefly at another one
    if (track.relativeUri === (chosen.relativeUri ?? track.relativeUri))
      queueProgressWork('continuing the chosen episode', () => resumeNext(track, store))
  })
  onAction(isPlayingChanged, ({ payload }, store) => {
    if (!payload.isPlaying) record(store.getState().playback.currentTrack, playbackClock.getPosition())
  })
  onAction(playbackEnded, (_action, store) => {
    const track = store.getOriginalState().playback.currentTrack
    record(track, track?.duration ?? 0)
  })
  onAction(absSyncEndpoints.endpoints.syncAbsBooks.matchFulfilled, () => episodeLists.clear())
}

function audioBookUuid({ playback }: RootState): string | null {
  const { bookUuid, format } = playback.currentTrack ?? {
    bookUuid: playback.currentlyPlayingBookUuid,
    format: playback.currentlyPlayingFormat,
  }
  return format === 'audiobook' ? bookUuid : null
}

/**
 * Remembers a sleep timer that is set while a show plays, and sets it again the next time the show is opened and
 * played.
 */
export function startSleepTimerMemoryListeners(): void {
  const memory = { handledShows: new Set<string>(), arming: false }
  const logFailure = (error: unknown) =>
    logger.warn('[podcasts] sleep timer memory failed', syncErrorMessage(error))

  async function remember(choice: SleepTimerChoice, { getState }: StoreAccess) {
    const bookUuid = audioBookUuid(getState())
    if (memory.arming || !bookUuid || !(await isShow(bookUuid))) return
    memory.handledShows.add(bookUuid)
    await updateBookPreference(bookUuid, 'sleepTimer', rememberedSleepTimer(choice))
  }

  async function arm({ dispatch, getState }: StoreAccess) {
    const bookUuid = audioBookUuid(getState())
    if (!bookUuid || memory.handledShows.has(bookUuid)) return
    memory.handledShows.add(bookUuid)
    if (getState().playback.sleepTimer || !(await isShow(bookUuid))) return
    const timer = sleepTimerToArm((await getBookPreferences(bookUuid)).sleepTimer)
    if (!timer || getState().playback.sleepTimer) return
    memory.arming = true
    try {
      dispatch(timer.type === 'duration' ? sleepTimerSet(timer) : sleepTimerChapterSet(timer))
    } finally {
      memory.arming = false
    }
    logger.info("[podcasts] armed the show's sleep timer", { bookUuid })
  }

  onAction(sleepTimerSet, ({ payload }, store) =>
    remember({ ...payload, type: 'duration' }, store).catch(logFailure),
  )
  onAction(sleepTimerChapterSet, ({ payload }, store) =>
    remember({ ...payload, type: 'chapters' }, store).catch(logFailure),
  )
  onAction(sleepTimerUntilSet, (_action, store) => remember({ type: 'until' }, store).catch(logFailure))
  onAction(isPlayingChanged, async ({ payload }, store) => {
    if (payload.isPlaying) await arm(store).catch(logFailure)
  })
  onAction(bookOpened, ({ payload }) => {
    memory.handledShows.delete(payload.bookUuid)
  })
}
