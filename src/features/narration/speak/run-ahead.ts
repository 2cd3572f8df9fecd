import { clamp } from 'es-toolkit/math'

/** Indexes into the sentences of a session. */
export type SpeakSnapshot = {
  total: number
  /** The last sentence that was reported as started; -1 before the first. */
  playingIndex: number
  sentCount: number
  finishedCount: number
  textDone: boolean
}

const LOOKAHEAD = 2
const TEXT_LOW_WATER = 8
const KEEP_BEHIND = 20

const currentIndex = ({ playingIndex, finishedCount }: SpeakSnapshot) =>
  Math.max(playingIndex, finishedCount, 0)

export function planRunAhead(snapshot: SpeakSnapshot) {
  const { total, sentCount, finishedCount, textDone } = snapshot
  const next = currentIndex(snapshot) + 1
  return {
    sendUpTo: Math.max(sentCount, Math.min(total, next + LOOKAHEAD)),
    needText: !textDone && total - next < TEXT_LOW_WATER,
    finished: textDone && finishedCount >= total,
  }
}

/** Returns the sentence to continue with; null when there is none to skip to. */
export function skipTarget(snapshot: SpeakSnapshot, delta: number): number | null {
  if (!snapshot.total) return null
  const current = currentIndex(snapshot)
  const target = clamp(current + delta, 0, snapshot.total - 1)
  return delta > 0 && target <= current ? null : target
}

/** Returns how many spoken sentences can be removed. */
export const droppable = (snapshot: SpeakSnapshot): number =>
  Math.max(0, Math.min(currentIndex(snapshot), snapshot.sentCount) - KEEP_BEHIND)
