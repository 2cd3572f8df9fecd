import { isRecord } from '#app/lib/json/is-record.ts'
import { extractPath } from '#app/lib/publication/hrefs.ts'
import type { PodcastEpisodeRecord } from './episode-queries.ts'

export const playDownloadKey = (bookUuid: string, href: string): string => `${bookUuid}\n${extractPath(href)}`

/** "later" means to decide again when playback starts next; "done" is final for this run of the app. */
export function playDownloadDecision({
  episode,
  podcastsOn,
  sourceOn,
  networkAllows,
}: {
  episode: Pick<PodcastEpisodeRecord, 'downloadStatus'> | null
  podcastsOn: boolean
  sourceOn: boolean
  networkAllows: boolean
}): 'done' | 'later' | 'download' {
  if (episode?.downloadStatus !== 'NONE') return 'done'
  return podcastsOn && sourceOn && networkAllows ? 'download' : 'later'
}

export type SleepTimerChoice =
  | { type: 'duration'; durationMs?: number | null }
  | { type: 'chapters'; chaptersRemaining: number }
  | { type: 'until' }

const MINUTE_MS = 60_000

/** Returns the timer to store for the show. A cleared timer, or one until a time of day, is stored as none. */
export function rememberedSleepTimer(choice: SleepTimerChoice) {
  if (choice.type === 'duration' && choice.durationMs && choice.durationMs > 0)
    return { kind: 'duration', minutes: Math.max(1, Math.round(choice.durationMs / MINUTE_MS)) }
  if (choice.type === 'chapters' && choice.chaptersRemaining > 0)
    return { kind: 'chapters', count: choice.chaptersRemaining }
  return null
}

export function sleepTimerToArm(stored: unknown): Exclude<SleepTimerChoice, { type: 'until' }> | null {
  if (!isRecord(stored)) return null
  const { kind, minutes, count } = stored
  if (kind === 'duration' && typeof minutes === 'number' && minutes > 0)
    return { type: 'duration', durationMs: minutes * MINUTE_MS }
  if (kind === 'chapters' && typeof count === 'number' && count > 0)
    return { type: 'chapters', chaptersRemaining: Math.max(1, Math.round(count)) }
  return null
}
