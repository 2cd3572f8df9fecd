import { getPublicationOpensInFlight, isPublicationRetained } from '#app/core/native/native-player.ts'
import type { DeepViewTrack } from '#app/features/deep-view/indexing/index-transcript.ts'
import { appState } from '#app/platform/app-state.ts'
import type { DeepViewJob } from '#app/store/actions.ts'
import { canOpenNow, type Transcription } from './decisions.ts'

/** Functions with which the queue finds out what the user is doing, and uses the rest of the app. */
export type DeepViewQueueHooks = {
  isInUse: (bookUuid: string) => boolean
  isVoduroOrTextAudioLive: () => boolean
  transcribe: (audioBookUuid: string, tracks: readonly DeepViewTrack[]) => Promise<Transcription>
  stopTranscribing: (audioBookUuid: string) => void
}

export type QueuedJob = DeepViewJob & { attempts: number; hooks: DeepViewQueueHooks }
export type JobPhase = 'indexing' | 'transcribing'
/** "wait" and "requeue" put the job back at the head of the queue; only "requeue" counts as an attempt. */
export type JobOutcome = 'done' | 'wait' | 'requeue'

/** What the queue passes to the running job. */
export type JobContext = {
  isStopRequested: () => boolean
  /** Returns whether the app has been in the background since the job began. */
  wasAway: () => boolean
  report: (phase: JobPhase, chaptersDone?: number, chaptersTotal?: number) => void
  fail: (note: string) => void
}

export const mayOpenPublication = (hooks: DeepViewQueueHooks): boolean =>
  canOpenNow({
    appActive: appState() === 'active',
    voduroOrTextAudioLive: hooks.isVoduroOrTextAudioLive(),
    anyRetained: isPublicationRetained(),
    opensInFlight: getPublicationOpensInFlight(),
  })
