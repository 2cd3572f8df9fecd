import {
  COMPLETION_THRESHOLD,
  isBackwardRegression,
  parseTotalProgression,
} from '#app/database/shelves/completion.ts'
import { voduroSeedReleased } from '#app/features/playback/playback-slice.ts'
import { getCurrentTrack, getHeldBook, getVoduroSeedLocator } from '#app/features/playback/selectors.ts'
import { voduroDiag } from '#app/features/reader/diagnostics.ts'
import { enrichLocatorWithAudioCoords } from '#app/lib/publication/audio-coordinates.ts'
import type { Clip } from '#app/lib/publication/manifests.ts'
import { playerClipChanged } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import { patchCachedPosition } from './cached-positions.ts'
import { isInOpenWindow } from './open-window.ts'
import type { Store } from './places.ts'
import { reconcileStatusWithUsage } from './usage-status.ts'

const CLIP_REGRESSION_TOLERANCE = 0.001

/** From now on, the reader shows the stored place, and no longer the one at which it began. */
export function releaseSeed({ dispatch, getState }: Store): void {
  if (getVoduroSeedLocator(getState())) dispatch(voduroSeedReleased())
}

/**
 * Updates the cached place of a playing readaloud to the sentence that is heard. The player's records update the
 * database.
 */
async function followClip(
  { locator, relativeUrl, start, textResource, fragmentId }: Clip,
  store: Store,
): Promise<void> {
  const state = store.getState()
  const track = getCurrentTrack(state)
  if (!track || !locator) return
  const { bookUuid } = track
  const fraction = parseTotalProgression(locator)
  if (track.format === 'readaloud') {
    voduroDiag('clipFollow.in', {
      href: locator.href,
      progression: locator.locations?.progression,
      fragment: locator.locations?.fragments?.[0],
      clipTextResource: textResource,
      clipFragmentId: fragmentId,
    })
    const cached = parseTotalProgression(getHeldBook(state, bookUuid)?.position?.locator)
    if (!isInOpenWindow(bookUuid) || !isBackwardRegression(cached, fraction, CLIP_REGRESSION_TOLERANCE)) {
      patchCachedPosition(store.dispatch, bookUuid, {
        locator: enrichLocatorWithAudioCoords(locator, relativeUrl, start),
        timestamp: Date.now(),
      })
      releaseSeed(store)
    }
  }
  if (fraction !== null && fraction >= COMPLETION_THRESHOLD)
    await reconcileStatusWithUsage(store.dispatch, bookUuid, fraction)
}

export function startClipFollowListeners(): void {
  onAction(playerClipChanged, ({ payload }, store) => followClip(payload.clip, store))
}
