import { delay } from 'es-toolkit/promise'
import { getPlaybackSnapshot, nativePlayer } from '#app/core/native/native-player.ts'
import { registerAndroidStreamAuth } from '#app/features/playback/open/stream-auth.ts'
import {
  audioTrackChanged,
  nativePlaybackSnapshotReconciled,
  playerSessionRecovered,
} from '#app/features/playback/playback-slice.ts'
import { getIsAudioLoading } from '#app/features/playback/selectors.ts'
import { taggedLogger } from '#app/features/playback/tagged-logger.ts'
import { indexOfTrack, isAudioFormat, summarizeTrack } from '#app/features/playback/track-records.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { appState } from '#app/platform/app-state.ts'
import { playerClipChanged } from '#app/store/actions.ts'
import type { AppDispatch, RootState } from '#app/store/types.ts'

type PlaybackSnapshot = {
  isPlaying: boolean
  position: number
  currentTrack: PlayerTrack | null
  tracks: PlayerTrack[]
  rate?: number
}
export type PlaybackStore = { dispatch: AppDispatch; getState: () => RootState }

export const eventLog = taggedLogger('[B74][events]')
const maxAttempts = 5
const retryMs = 250

/** Replaces the playback state in the store by that of the player. */
export function reconcileSnapshot(dispatch: AppDispatch, snapshot: PlaybackSnapshot, source: string): void {
  const { isPlaying, currentTrack: track, tracks, rate } = snapshot
  // A player that can't play its track reports NaN
  const position = snapshot.position || 0
  eventLog.info('reconcile snapshot', {
    source,
    isPlaying,
    position,
    hasCurrentTrack: track !== null,
    currentTrack: track && summarizeTrack(track),
    trackCount: tracks.length,
    rate,
  })
  dispatch(nativePlaybackSnapshotReconciled({ isPlaying, position, currentTrack: track, tracks }))
  if (!track) return
  const { bookUuid, format } = track
  if (isAudioFormat(format)) dispatch(playerSessionRecovered({ bookUuid, format, track, position }))
  dispatch(audioTrackChanged({ track, position, index: indexOfTrack(tracks, track) }))
}

async function readFallbackSnapshot(): Promise<PlaybackSnapshot> {
  const [position, currentTrack, isPlaying] = await Promise.all([
    nativePlayer.getPosition().catch(() => 0),
    nativePlayer.getCurrentTrack().catch(() => null),
    nativePlayer.getIsPlaying().catch(() => false),
  ])
  return { isPlaying, position, currentTrack, tracks: currentTrack ? [currentTrack] : [] }
}

/** Updates the store from the player, which may have played on in the background, or been restored. */
export async function runActiveCatchUp({ dispatch, getState }: PlaybackStore, reason: string): Promise<void> {
  eventLog.info('active catch-up begin', { reason, appState: appState() })
  for (let attempt = 1; attempt <= maxAttempts; attempt++) {
    const orNull = (call: string) => (error: unknown) => {
      eventLog.warn(`active catch-up ${call} failed`, { reason, attempt, error })
      return null
    }
    const snapshot = await getPlaybackSnapshot().catch(orNull('getPlaybackSnapshot'))
    // The player still has the book that is being replaced
    if (getIsAudioLoading(getState())) return
    if (snapshot) {
      reconcileSnapshot(dispatch, snapshot, `${reason}:attempt_${attempt}`)
      const { isPlaying, currentTrack, tracks } = snapshot
      const details = {
        reason,
        attempt,
        isPlaying,
        hasCurrentTrack: currentTrack !== null,
        trackCount: tracks.length,
      }
      if (currentTrack || tracks.length) {
        await registerAndroidStreamAuth(tracks)
        const clip = await nativePlayer.getCurrentClip().catch(orNull('getCurrentClip'))
        if (clip) dispatch(playerClipChanged({ clip }))
        return eventLog.info('active catch-up complete', details)
      }
      if (!isPlaying) return eventLog.info('active catch-up idle snapshot; no retry needed', details)
      eventLog.warn('active catch-up empty snapshot; retrying', { reason, attempt, maxAttempts })
    }
    if (attempt < maxAttempts) await delay(retryMs)
  }
  const fallback = await readFallbackSnapshot()
  eventLog.warn('active catch-up fallback snapshot', {
    reason,
    position: fallback.position,
    isPlaying: fallback.isPlaying,
  })
  reconcileSnapshot(dispatch, fallback, `${reason}:fallback`)
}
