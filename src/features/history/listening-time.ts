import { logger } from '#app/core/logging/logger.ts'
import { extendReadingSession, startReadingSession } from '#app/database/shelves/reading-sessions.ts'
import { audioPositionChanged } from '#app/features/playback/playback-slice.ts'
import {
  getCurrentTrack,
  getIsBuffering,
  getIsPlaying,
  getPlaybackRate,
  getSleepTimer,
} from '#app/features/playback/selectors.ts'
import { appBackgrounded } from '#app/store/actions.ts'
import { startAppListening } from '#app/store/listening.ts'
import type { RootState } from '#app/store/types.ts'
import { creditForGap, type HeldSession, shouldWrite, startsNewSession } from './session-time.ts'

type ListeningSession = HeldSession & {
  row: Promise<string>
  /** How many seconds of the book were played: more than `seconds` at a speed above 1. */
  bookSeconds: number
  sleepSeconds: number
  /** The speed and sleep timer since the last event. Null while nothing plays. */
  playing: { rate: number; hasSleepTimer: boolean } | null
}

let held: ListeningSession | null = null

const getAudibleTrack = (state: RootState) =>
  getIsPlaying(state) && !getIsBuffering(state) ? getCurrentTrack(state) : null

async function write(session: ListeningSession) {
  const { row, lastEventAt, seconds, bookSeconds, sleepSeconds } = session
  session.lastWriteAt = lastEventAt
  try {
    const uuid = await row
    if (seconds)
      await extendReadingSession(uuid, lastEventAt, seconds, {
        avgSpeed: bookSeconds / seconds,
        sleepSeconds,
      })
  } catch (error) {
    logger.warn('[ReadingSession] write failed', error)
    if (held === session) held = null
  }
}

/** Adds the time since the last event, unless that was so long ago that the device must have been asleep. */
function credit(session: ListeningSession, now: number) {
  if (!session.playing || startsNewSession(session, session.bookUuid, now)) return
  const gap = creditForGap(session, now) - session.seconds
  session.seconds += gap
  session.bookSeconds += gap * session.playing.rate
  if (session.playing.hasSleepTimer) session.sleepSeconds += gap
  session.lastEventAt = now
}

/** Records how long a book is played. A short pause doesn't end a session, and doesn't count. */
export function startListeningTimeListener(): void {
  startAppListening({
    predicate: (action, state, before) =>
      audioPositionChanged.match(action) ||
      appBackgrounded.match(action) ||
      getAudibleTrack(state)?.bookUuid !== getAudibleTrack(before)?.bookUuid,
    effect(action, api) {
      const state = api.getState()
      const track = getAudibleTrack(state)
      const now = Date.now()
      if (held?.playing) {
        credit(held, now)
        const hasEnded = !track || startsNewSession(held, track.bookUuid, now)
        // The app may be closing
        if (hasEnded || shouldWrite(held, now) || appBackgrounded.match(action)) void write(held)
        held.playing = null
      }
      if (!track) return
      const { bookUuid, format } = track
      if (!held || startsNewSession(held, bookUuid, now)) {
        const row = startReadingSession(bookUuid, format, now)
        const times = { lastEventAt: now, lastWriteAt: now, seconds: 0, bookSeconds: 0, sleepSeconds: 0 }
        held = { row, bookUuid, ...times, playing: null }
        void write(held)
      }
      held.lastEventAt = now
      held.playing = { rate: getPlaybackRate(state), hasSleepTimer: getSleepTimer(state) !== null }
    },
  })
}
