import { isAnyOf, type ListenerEffectAPI } from '@reduxjs/toolkit'
import { logger } from '#app/core/logging/logger.ts'
import { nativePlayer } from '#app/core/native/native-player.ts'
import { perfSinceOnce } from '#app/core/performance/marks.ts'
import { bookOpened } from '#app/features/playback/playback-slice.ts'
import {
  getCurrentlyPlayingBookUuid,
  getCurrentTrack,
  getIsAudioLoading,
  getIsPlaying,
  getTracks,
} from '#app/features/playback/selectors.ts'
import {
  playAt,
  readPlayerLocator,
  type SeekTarget,
  seekTargetAt,
} from '#app/features/readalong/linked-seek.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { withTimeFragment } from '#app/lib/publication/time-fragments.ts'
import {
  nextTrackPressed,
  playerPositionSeeked,
  playerTrackChanged,
  prevTrackPressed,
} from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import type { AppDispatch, RootState } from '#app/store/types.ts'
import { recordLeftSpot, type Store } from './places.ts'

const LOAD_WAIT_MS = 20_000

const isSeek = isAnyOf(playerPositionSeeked, playerTrackChanged)
type Seek = ReturnType<typeof playerPositionSeeked | typeof playerTrackChanged>
type TrackChange = ReturnType<typeof playerTrackChanged>['payload']

/** A pause has recorded the place already. */
async function keepPlaceLeft(state: RootState): Promise<void> {
  const bookUuid = getCurrentTrack(state)?.bookUuid
  if (!bookUuid || !getIsPlaying(state)) return
  try {
    const locator = await readPlayerLocator(bookUuid)
    if (locator) await recordLeftSpot(bookUuid, locator)
  } catch (error) {
    logger.warn('[seek] history before seek failed', errorText(error))
  }
}

/** A download gives the tracks other names than the stream had. A podcast's episodes keep theirs, or are gone. */
export function findSeekTarget({ relativeUri, position, share }: TrackChange, state: RootState): SeekTarget {
  const tracks = getTracks(state)
  const [first] = tracks
  const isRenamed = first && !first.isEpisode && tracks.every((track) => track.relativeUri !== relativeUri)
  const found = isRenamed ? seekTargetAt({ getState: () => state }, first.bookUuid, share) : null
  return found ?? { relativeUri, seconds: position }
}

/** Returns how to load a show again at an episode that was published since, as the player doesn't have it. */
function findNewEpisode({ relativeUri, position, plays }: TrackChange, state: RootState) {
  const tracks = getTracks(state)
  if (!tracks[0]?.isEpisode || tracks.some((track) => track.relativeUri === relativeUri)) return null
  return bookOpened({
    bookUuid: tracks[0].bookUuid,
    format: 'audiobook',
    surface: 'listen',
    autoPlay: plays || getIsPlaying(state),
    seekToHref: withTimeFragment(relativeUri, position),
  })
}

async function runSeek(seek: Seek, { getState, dispatch }: Store): Promise<void> {
  const state = getState()
  if (playerPositionSeeked.match(seek) || !seek.payload.follows) await keepPlaceLeft(state)
  try {
    const newEpisode = playerTrackChanged.match(seek) && findNewEpisode(seek.payload, state)
    if (newEpisode) dispatch(newEpisode)
    else if (playerPositionSeeked.match(seek)) await nativePlayer.skip(seek.payload.progress)
    else {
      const { follows, plays } = seek.payload
      const target = findSeekTarget(seek.payload, state)
      if (plays) await playAt(target)
      else await (follows ? nativePlayer.anchorTo : nativePlayer.seekTo)(target.relativeUri, target.seconds)
    }
    perfSinceOnce('seek', 'seek: native seek done')
  } catch (error) {
    logger.warn('[seek] native seek failed', errorText(error))
  }
}

/** A chapter that is chosen while the book is still loading is played once it has loaded. */
async function isReadyFor(seek: Seek, listener: ListenerEffectAPI<RootState, AppDispatch>): Promise<boolean> {
  if (!playerTrackChanged.match(seek) || !getIsAudioLoading(listener.getState())) return true
  const bookUuid = getCurrentlyPlayingBookUuid(listener.getState())
  await listener.condition((_action, state) => !getIsAudioLoading(state), LOAD_WAIT_MS)
  return getCurrentlyPlayingBookUuid(listener.getState()) === bookUuid
}

/** The player gets one seek at a time. Of those that arrive while it seeks, only the newest runs. */
export function startSeekListeners(): void {
  const seeks: { running: boolean; pending: Seek | null } = { running: false, pending: null }
  onAction(isSeek, async (action, listener) => {
    seeks.pending = action
    if (seeks.running) return
    seeks.running = true
    for (let seek: Seek | null = action; seek; seek = seeks.pending) {
      seeks.pending = null
      const isReady = await isReadyFor(seek, listener)
      // A newer seek replaces it
      if (isReady && !seeks.pending) await runSeek(seek, listener)
    }
    seeks.running = false
  })
  for (const [actionCreator, move] of [
    [nextTrackPressed, nativePlayer.next],
    [prevTrackPressed, nativePlayer.prev],
  ] as const)
    onAction(actionCreator, async (_action, listener) => {
      await keepPlaceLeft(listener.getState())
      await move()
    })
}
