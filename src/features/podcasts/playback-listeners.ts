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
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'
import { nextTrackPressed, playbackEnded, playerTrackChanged, prevTrackPressed } from '#app/store/actions.ts'
import { onAction, startAppListening } from '#app/store/listening.ts'
import type { RootState } from '#app/store/types.ts'
import { requestEpisodeDownloads, type StoreAccess } from './endpoints.ts'
import { findEpisode, queueProgressWork, storeEpisodeProgress } from './episode-progress.ts'
import { EPISODE_PROGRESS_WRITE_MS, episodeResumeSeconds } from './episode-rules.ts'
import {
  playDownloadDecision,
  playDownloadKey,
  rememberedSleepTimer,
  type SleepTimerChoice,
  sleepTimerToArm,
} from './playback-rules.ts'

/* What happens only while a podcast show plays. Failures are only logged, so that they can't disturb playback. */

/** The player moves to another track within this time. */
const STEP_MS = 1000

/** Downloads the playing episode if the settings say so. Returns false when that must be decided again later. */
async function downloadPlayingEpisode(
  store: StoreAccess,
  { bookUuid, relativeUri }: PlayerTrack,
): Promise<boolean> {
  const [{ podcasts, network }, episode, sources] = await Promise.all([
    getPreferences(),
    findEpisode(bookUuid, relativeUri),
    getDownloadSources([bookUuid]),
  ])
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
      if (!isPlaying || !track?.isEpisode) return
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
  /** Undefined when the next position is the first of its episode. */
  let lastWrite: number | undefined
  /** Where the listener has just sent the player: to an episode, or to the one beside. */
  let chosen: { at: number; relativeUri?: string } | null = null

  /** Continues a partly played episode to which the player moves. It would start it over. */
  async function resumeNext(track: PlayerTrack, { getState }: StoreAccess) {
    const { bookUuid, relativeUri } = track
    const episode = await findEpisode(bookUuid, relativeUri)
    const seconds = episode ? episodeResumeSeconds(episode) : 0
    // Next may have been pressed again
    const isStillThere = getState().playback.currentTrack?.relativeUri === relativeUri
    if (seconds > 0 && isStillThere) await nativePlayer.seekTo(relativeUri, seconds)
  }

  function record(track: PlayerTrack | null, positionSeconds: number) {
    // While a show loads, the player is briefly at the start of its first episode, which must keep its progress
    if (!track?.isEpisode || positionSeconds < 1) return
    const at = Date.now()
    // In turn, because a pause right after the end must find the episode finished
    queueProgressWork('episode progress write', () => storeEpisodeProgress(track, positionSeconds, at))
  }

  onAction(audioPositionChanged, ({ payload }, store) => {
    if (!hasPassed(EPISODE_PROGRESS_WRITE_MS, lastWrite)) return
    lastWrite = Date.now()
    record(store.getState().playback.currentTrack, payload.position)
  })
  // The player has moved on, was closed, or gets another book
  startAppListening({
    predicate: (_action, { playback }, { playback: before }) =>
      playback.currentTrack?.relativeUri !== before.currentTrack?.relativeUri,
    effect(_action, store) {
      const before = store.getOriginalState().playback
      const { positionAnchor, currentTrack: track, isPlaying } = store.getState().playback
      const last = before.currentTrack
      lastWrite = undefined
      if (!last) return
      // Next was pressed for the book that is left
      if (!track) chosen = null
      const left =
        before.positionAnchor === positionAnchor
          ? playbackClock.getPosition()
          : playbackClock.getPositionBeforeAnchor()
      record(last, left)
      const wentOn = isPlaying && positionAnchor.seconds < 1 && left > last.duration - LAST_REPORT_SECONDS
      if (wentOn && track?.isEpisode && track.bookUuid === last.bookUuid)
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
    if (!chosen || hasPassed(STEP_MS, chosen.at) || !track.isEpisode) return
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
}

const getShowInPlayer = ({ playback: { currentTrack } }: RootState): string | null =>
  currentTrack?.isEpisode ? currentTrack.bookUuid : null

/**
 * Remembers a sleep timer that is set while a show plays, and sets it again the next time the show is opened and
 * played.
 */
export function startSleepTimerMemoryListeners(): void {
  const memory = { handledShows: new Set<string>(), arming: false }
  const logFailure = (error: unknown) =>
    logger.warn('[podcasts] sleep timer memory failed', syncErrorMessage(error))

  async function remember(choice: SleepTimerChoice, { getState }: StoreAccess) {
    const bookUuid = getShowInPlayer(getState())
    if (memory.arming || !bookUuid) return
    memory.handledShows.add(bookUuid)
    await updateBookPreference(bookUuid, 'sleepTimer', rememberedSleepTimer(choice))
  }

  async function arm({ dispatch, getState }: StoreAccess) {
    const bookUuid = getShowInPlayer(getState())
    if (!bookUuid || memory.handledShows.has(bookUuid)) return
    memory.handledShows.add(bookUuid)
    if (getState().playback.sleepTimer) return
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
