import type { BookFormat } from '#app/database/schema.ts'
import type { TranscriptStatus } from '#app/features/transcripts/queries.ts'

/** How often an interrupted job is queued again. */
const MAX_ATTEMPTS = 3

export type BookUseFacts = {
  currentBookUuid: string | null
  currentFormat: BookFormat | null
  isOpening: boolean
  /** The book of the track in the player. */
  audioBookUuid: string | null
}
export type Transcription = { status: TranscriptStatus | null; skipped: string | null }
export type StopReason = 'stopped' | 'closed' | 'interrupted' | 'yield'
type Facts<Name extends string> = Record<Name, boolean>

export const isBookInUse = (facts: BookUseFacts, bookUuid: string): boolean =>
  facts.audioBookUuid === bookUuid || (facts.isOpening && facts.currentBookUuid === bookUuid)

/** Returns whether a publication is in use. Listening to a plain audiobook needs none. */
export function isVoduroOrTextAudioLive(facts: BookUseFacts): boolean {
  const { audioBookUuid, currentBookUuid, currentFormat } = facts
  const isPlainListening = audioBookUuid === currentBookUuid && currentFormat === 'audiobook'
  return facts.isOpening || (!!audioBookUuid && !isPlainListening)
}

export const canOpenNow = (
  facts: Facts<'appActive' | 'voduroOrTextAudioLive' | 'anyRetained'> & { opensInFlight: number },
): boolean => facts.appActive && !facts.voduroOrTextAudioLive && !facts.anyRetained && !facts.opensInFlight

/** "Resident" means that the job's publication is open. */
export function pickNextJob(
  jobs: readonly Facts<'residentInFormat' | 'needsPublication'>[],
  canOpen: boolean,
): { kind: 'run'; index: number } | { kind: 'wait' } {
  const resident = jobs.findIndex(({ residentInFormat }) => residentInFormat)
  const index =
    resident >= 0 ? resident : jobs.findIndex(({ needsPublication }) => canOpen || !needsPublication)
  return index >= 0 ? { kind: 'run', index } : { kind: 'wait' }
}

/** How a text job gets its publication. */
export function decideAcquire(
  facts: Facts<
    | 'stopRequested'
    | 'paneRunning'
    | 'residentInFormat'
    | 'residentAnyFormat'
    | 'bookInUse'
    | 'bookRetained'
    | 'canOpen'
  >,
): 'stop' | 'skip' | 'use-resident' | 'open' | 'wait' {
  if (facts.stopRequested) return 'stop'
  if (facts.paneRunning) return 'skip'
  if (facts.residentInFormat) return 'use-resident'
  if (facts.residentAnyFormat || facts.bookInUse || facts.bookRetained) return 'skip'
  return facts.canOpen ? 'open' : 'wait'
}

/** Returns why a text run must stop, or null when it may continue. */
export function decideRunStop(
  facts: Facts<
    'stopRequested' | 'owned' | 'residentInFormat' | 'bookInUse' | 'openBlocked' | 'skippedWhileAway'
  >,
): StopReason | null {
  if (facts.stopRequested) return 'stopped'
  if (!facts.residentInFormat) return 'closed'
  if (facts.skippedWhileAway) return 'interrupted'
  return facts.owned && (facts.bookInUse || facts.openBlocked) ? 'yield' : null
}

export const shouldRequeue = (reason: StopReason | null, attempts: number): boolean =>
  !!reason && reason !== 'stopped' && attempts < MAX_ATTEMPTS

/** Returns whether the book gets back the status that it had before the run. A newer run has the row to itself. */
export const decideAfterRun = ({ cancelled, paneRunning }: Facts<'cancelled' | 'paneRunning'>) =>
  cancelled && !paneRunning ? 'restore' : 'keep'

export const shouldClose = (
  facts: Facts<'owned' | 'residentInFormat' | 'bookInUse' | 'bookRetained'>,
): boolean => facts.owned && facts.residentInFormat && !facts.bookInUse && !facts.bookRetained

export function audioTranscriptStep(status: TranscriptStatus | null): 'index' | 'wait' | 'transcribe' {
  if (status === 'COMPLETE') return 'index'
  return status === 'RUNNING' ? 'wait' : 'transcribe'
}

export function decideAfterTranscribe(
  { status, skipped }: Transcription,
  stopRequested: boolean,
): 'give-up' | 'index' | 'keep-waiting' {
  if (stopRequested) return 'give-up'
  if (status === 'COMPLETE') return 'index'
  return skipped || !status || status === 'FAILED' ? 'give-up' : 'keep-waiting'
}

export function audioNoteFor({ status, skipped }: Transcription): string {
  if (skipped === 'not available') return 'On-device transcription is not available on this device.'
  if (skipped === 'not downloaded') return 'Download the audiobook to transcribe it.'
  return status === 'FAILED'
    ? 'Transcription failed, so the audiobook could not be indexed.'
    : 'The audiobook could not be transcribed.'
}
