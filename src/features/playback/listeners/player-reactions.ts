import { isAnyOf, type UnknownAction } from '@reduxjs/toolkit'
import { logger } from '#app/core/logging/logger.ts'
import { getClip } from '#app/core/native/clips.ts'
import {
  endPlayerSession,
  getNextFragment,
  getPlaybackSnapshot,
  getPreviousFragment,
  isPausedSince,
  nativePlayer,
} from '#app/core/native/native-player.ts'
import { getPreferences } from '#app/database/preferences.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { bookDownloadEndpoints } from '#app/features/downloads/endpoints.ts'
import { bookRecordEndpoints } from '#app/features/library/book-endpoints.ts'
import { audioWriteConcernsPlayer } from '#app/features/playback/audio-preferences.ts'
import {
  readBook,
  readBookPositions,
  readEffectiveAudio,
  readRemainingTargets,
  skipIntervalsOf,
} from '#app/features/playback/cached-reads.ts'
import { getControlsDetails } from '#app/features/playback/open/tracks.ts'
import {
  bookDeleted,
  bookOpened,
  miniPlayerWidgetSwiped,
  playbackIssueRaised,
  sleepTimerCleared,
  sleepTimerRestored,
} from '#app/features/playback/playback-slice.ts'
import {
  getAudioBookUuid,
  getCurrentlyPlayingBookUuid,
  getCurrentTrack,
  getHeldPreferences,
  getIsAudioLoading,
  getIsPlaying,
  getSleepTimer,
} from '#app/features/playback/selectors.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'
import { nextFragmentPressed, previousFragmentPressed } from '#app/store/actions.ts'
import { onAction, startAppListening } from '#app/store/listening.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import { reconcileSnapshot } from './catch-up.ts'

/** Later, nobody expects the sound to go on by itself. */
const JUST_STOPPED_MS = 120_000

/** Whether the player is playing files of the removed download. A stream can go on. */
function removedDownloadEndsSession(removal: {
  track: Pick<PlayerTrack, 'bookUuid' | 'format' | 'uri'> | null
  removedBookUuid: string
  removedFormat?: BookFormat
  removedRecord?: boolean
}): boolean {
  const { track, removedBookUuid, removedFormat, removedRecord } = removal
  if (track?.bookUuid !== removedBookUuid) return false
  if (removedRecord) return true
  return (removedFormat ?? track.format) === track.format && track.uri.startsWith('file:')
}

/** Whose audio settings an action has written, or read anew. Null after an action of another kind. */
function audioWriteScope(action: UnknownAction, playingBookUuid?: string | null) {
  const { updateGlobalPreference, updateBookPreference, getBookPreferences } = preferenceEndpoints.endpoints
  if (
    updateGlobalPreference.matchFulfilled(action) &&
    ['audio', 'podcasts'].includes(action.meta.arg.originalArgs.name)
  )
    return { scope: 'global', writtenBookUuid: null } as const
  // The value is written to every linked copy, so an ebook's settings can change its audiobook's speed
  if (updateBookPreference.matchFulfilled(action) && action.meta.arg.originalArgs.name === 'audio')
    return {
      scope: 'book',
      writtenBookUuid: action.payload.find((uuid) => uuid === playingBookUuid),
    } as const
  // Screens that show them read them again, as after a restore or when a copy was linked
  if (getBookPreferences.matchFulfilled(action))
    return { scope: 'book', writtenBookUuid: action.meta.arg.originalArgs.uuid } as const
  return null
}

function startAudioSettingsListeners() {
  const { getGlobalPreferences, updateGlobalPreference } = preferenceEndpoints.endpoints
  startAppListening({
    predicate: (action) => getGlobalPreferences.matchFulfilled(action) || audioWriteScope(action) !== null,
    async effect(action, listener) {
      const playingBookUuid = getAudioBookUuid(listener.getState())
      const write = audioWriteScope(action, playingBookUuid)
      if (write && !audioWriteConcernsPlayer({ ...write, playingBookUuid })) return
      const audio = await readEffectiveAudio(listener.getState(), playingBookUuid)
      logger.debug(`Audio settings resolved for ${playingBookUuid ?? 'no book'}: ${JSON.stringify(audio)}`)
      await nativePlayer.setSkipIntervals(skipIntervalsOf(audio))
      await nativePlayer.setVoiceBoost(audio.voiceBoost)
      if (playingBookUuid) await nativePlayer.setRate(audio.speed)
    },
  })
  startAppListening({
    predicate: (action) =>
      getGlobalPreferences.matchFulfilled(action) ||
      (updateGlobalPreference.matchFulfilled(action) &&
        action.meta.arg.originalArgs.name === 'automaticRewind'),
    async effect(_, listener) {
      const { automaticRewind } = getHeldPreferences(listener.getState()) ?? (await getPreferences())
      logger.debug(`Automatic rewind config changed, updating to ${JSON.stringify(automaticRewind)}`)
      await nativePlayer.setAutomaticRewind(automaticRewind)
    },
  })
}

export function startPlayerReactionListeners(): void {
  startAudioSettingsListeners()

  onAction(isAnyOf(nextFragmentPressed, previousFragmentPressed), async (action, listener) => {
    logger.debug(action.type)
    const { currentlyPlayingBookUuid: bookUuid, currentlyPlayingFormat: format } =
      listener.getState().playback
    if (!bookUuid || !format) return
    const book = await readBook(listener.dispatch, bookUuid)
    if (!book?.position?.locator) return logger.debug('No local position for book, aborting')
    const findFragment = nextFragmentPressed.match(action) ? getNextFragment : getPreviousFragment
    const fragment = await findFragment(bookUuid, book.position.locator)
    if (!fragment?.locator) return logger.debug('Could not find next locator, aborting')
    const positions =
      format === 'audiobook' ? null : await readBookPositions(listener.dispatch, { bookUuid, format })
    const clip = await getClip(book, format, fragment.locator, positions)
    if (!clip) return
    logger.debug(`Seeking to ${clip.start}s in ${clip.relativeUrl}`)
    await nativePlayer.seekTo(clip.relativeUrl, clip.start)
  })

  let fileMissed = { at: 0, pausesBefore: Promise.resolve(0) }
  onAction(playbackIssueRaised, ({ payload }) => {
    if (payload.cause === 'player-missing')
      fileMissed = { at: Date.now(), pausesBefore: nativePlayer.getPauseCount() }
  })

  onAction(miniPlayerWidgetSwiped, async () => {
    logger.debug('Mini player closed, unloading audio player')
    await endPlayerSession()
  })

  onAction(
    bookRecordEndpoints.endpoints.getBook.matchFulfilled,
    async ({ payload: book, meta }, listener) => {
      const bookUuid = meta.arg.originalArgs.uuid
      const track = await nativePlayer.getCurrentTrack()
      const isLoaded = track?.bookUuid === bookUuid
      if (book) {
        // It may have been edited
        if (isLoaded) await nativePlayer.describeBook(await getControlsDetails(book, track.format))
        return
      }
      if (!isLoaded) return void listener.dispatch(bookDeleted({ bookUuid }))
      // A streamed book leaves the library with its server. The controls disappear then, so the sound must end too
      logger.info('[player] the playing book left the library', { bookUuid })
      const state = listener.getState()
      // The player has stopped at a file that the server lacks, which made the app read its library
      const hasJustStopped =
        state.playback.playbackIssue?.cause === 'player-missing' &&
        !hasPassed(JUST_STOPPED_MS, fileMissed.at) &&
        !(await isPausedSince(fileMissed.pausesBefore))
      const autoPlay = getIsPlaying(state) || hasJustStopped
      const sleepTimer = getSleepTimer(state)
      await endPlayerSession()
      listener.dispatch(bookDeleted({ bookUuid }))

      const next = (await readRemainingTargets(listener.dispatch, bookUuid))?.listen
      const opened = getCurrentlyPlayingBookUuid(listener.getState())
      if (!next || (opened && opened !== next.bookUuid)) return
      listener.dispatch(bookOpened({ ...next, surface: 'listen', autoPlay }))
      if (sleepTimer) listener.dispatch(sleepTimerRestored(sleepTimer))
    },
  )

  onAction(bookDownloadEndpoints.endpoints.deleteBook.matchFulfilled, async ({ meta }, listener) => {
    const { bookUuid, format, deleteRecord } = meta.arg.originalArgs
    try {
      const track = await nativePlayer.getCurrentTrack()
      const removal = { removedBookUuid: bookUuid, removedFormat: format, removedRecord: deleteRecord }
      if (removedDownloadEndsSession({ track, ...removal })) {
        logger.info('[player] removed download ends the loaded session', {
          bookUuid,
          format: format ?? 'all',
        })
        await endPlayerSession()
        listener.dispatch(sleepTimerCleared())
      }
      // The store may have cleared the open book unnecessarily, so the player is asked
      if (
        track &&
        !getIsAudioLoading(listener.getState()) &&
        (track.bookUuid === bookUuid || !getCurrentTrack(listener.getState()))
      )
        reconcileSnapshot(listener.dispatch, await getPlaybackSnapshot(), 'download_removed')
    } catch (error) {
      logger.warn('[player] could not end session after download removal', {
        bookUuid,
        error: errorText(error),
      })
    }
  })
}
