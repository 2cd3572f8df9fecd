import { isAnyOf } from '@reduxjs/toolkit'
import { logger } from '#app/core/logging/logger.ts'
import { Storyteller } from '#app/core/native/storyteller.ts'
import { perfSinceOnce } from '#app/core/performance/marks.ts'
import { errorText } from '#app/lib/error-text.ts'
import {
  nextTrackPressed,
  playerPositionSeeked,
  playerTrackChanged,
  prevTrackPressed,
} from '#app/store/actions.ts'
import { startAppListening } from '#app/store/listening.ts'

const isSeek = isAnyOf(playerPositionSeeked, playerTrackChanged)
type Seek = ReturnType<typeof playerPositionSeeked | typeof playerTrackChanged>

async function runSeek(seek: Seek): Promise<void> {
  try {
    if (playerPositionSeeked.match(seek)) await Storyteller.skip(seek.payload.progress)
    else {
      const { relativeUri, position, follows } = seek.payload
      await (follows ? Storyteller.anchorTo : Storyteller.seekTo)(relativeUri, position ?? 0)
    }
    perfSinceOnce('seek', 'seek: native seek done')
  } catch (error) {
    logger.warn('[seek] native seek failed', errorText(error))
  }
}

/** The player gets one seek at a time. Of those that arrive meanwhile only the newest runs. */
export function startSeekListeners(): void {
  const seeks: { running: boolean; pending: Seek | null } = { running: false, pending: null }
  startAppListening({
    predicate: isSeek,
    async effect(action) {
      seeks.pending = action
      if (seeks.running) return
      seeks.running = true
      for (let seek: Seek | null = action; seek; seek = seeks.pending) {
        seeks.pending = null
        await runSeek(seek)
      }
      seeks.running = false
    },
  })
  startAppListening({ actionCreator: nextTrackPressed, effect: () => Storyteller.next() })
  startAppListening({ actionCreator: prevTrackPressed, effect: () => Storyteller.prev() })
}
