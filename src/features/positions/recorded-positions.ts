import { isAnyOf } from '@reduxjs/toolkit'
import { logger } from '#app/core/logging/logger.ts'
import { nativePlayer } from '#app/core/native/native-player.ts'
import {
  CLOCK_SLACK_MS,
  correctTimesAhead,
  getBookPosition,
  markBookPositionSettled,
  type Reached,
  upsertBookPosition,
} from '#app/database/positions/positions.ts'
import { parseTotalProgression } from '#app/database/shelves/completion.ts'
import {
  audioPositionChanged,
  audioTrackChanged,
  isPlayingChanged,
} from '#app/features/playback/playback-slice.ts'
import { getListeningBookUuid } from '#app/features/playback/selectors.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'
import { appForegrounded, migrationsComplete, positionStored } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import { noticeUnsaved } from '#app/store/unsaved-notice.ts'
import { planRecordedPositionWrites, type RecordedPosition } from './recorded-rules.ts'

/*
 * Stores the places that the device has recorded: those of the player, which survive when the app is suspended or
 * killed, and those that couldn't be stored, as on a full disk.
 */

const TICK_INTERVAL_MS = 5000
/** A place that can't be stored is tried again every few seconds. */
const NOTICE_GAP_MS = 60_000

let retry: ReturnType<typeof setTimeout> | undefined
function storeLater(): void {
  clearTimeout(retry)
  retry = setTimeout(() => void storeRecordedPositions('unsaved'), TICK_INTERVAL_MS)
}

/** The new place was reported this long ago at most, and must be the newest. */
const REPORT_MS = 1000
let lastWriteAt = Date.now()
const correctTimes = (now = Date.now()) =>
  Promise.all([correctTimesAhead(now), nativePlayer.forgetFutureTimes()])
let correction: Promise<unknown> | null = null
/**
 * Corrects the stored times before the first place that is stored after the clock was set back. Later, the older places
 * of linked copies would seem to be newer than this one. Places that follow at once wait, too.
 */
async function noticeClock(): Promise<void> {
  const now = Date.now()
  const wasSetBack = now < lastWriteAt - CLOCK_SLACK_MS
  lastWriteAt = now
  if (wasSetBack) correction = correctTimes(now - REPORT_MS).finally(() => (correction = null))
  await correction
}

/** Returns false when the library can't be written. The place is then stored as soon as it can be. */
export async function storeLivePlace(
  place: { bookUuid: string; locator: Locator; at: number },
  reached?: Reached,
): Promise<boolean> {
  const { bookUuid, at: timestamp } = place
  const locator = JSON.stringify(place.locator)
  try {
    await noticeClock()
    await upsertBookPosition(bookUuid, locator, timestamp, { reached })
    return true
  } catch (error) {
    if (!noticeUnsaved(error, NOTICE_GAP_MS)) throw error
    const totalProgression = parseTotalProgression(place.locator)
    nativePlayer.recordPosition({ bookUuid, locator, timestamp, totalProgression, rewound: true })
    storeLater()
    return false
  }
}

async function storeRecord(record: RecordedPosition, reason: string, quiet: boolean): Promise<void> {
  const { bookUuid } = record
  await noticeClock()
  const row = await getBookPosition(bookUuid)
  const writes = planRecordedPositionWrites(
    row && { timestamp: row.timestamp, totalProgression: parseTotalProgression(row.locator) },
    record,
  )
  for (const { locator, timestamp, settle } of writes) {
    await upsertBookPosition(bookUuid, locator, timestamp, { quiet })
    if (settle) await markBookPositionSettled(bookUuid, timestamp)
  }
  if (!writes.length) logger.debug('[androidPosition] row stands', { reason, bookUuid })
  await nativePlayer.clearRecordedPosition(bookUuid, record.timestamp)
}

async function storeRecords(reason: string): Promise<void> {
  const records = await nativePlayer.getRecordedPositions().catch((error: unknown) => {
    logger.debug('[androidPosition] getRecordedPositions unavailable', error)
    return []
  })
  if (!records.length) return
  // If it were shown during playback, a readaloud's record would turn the page back by seconds
  const playing = (await nativePlayer.getIsPlaying())
    ? (await nativePlayer.getCurrentTrack())?.bookUuid
    : null
  // A record that fails isn't cleared, so the next run tries it again
  for (const record of records)
    await storeRecord(record, reason, record.bookUuid === playing).catch((error: unknown) => {
      if (noticeUnsaved(error, NOTICE_GAP_MS)) storeLater()
      logger.warn(`[androidPosition] store failed (${reason})`, error)
    })
}

const run: { inFlight: Promise<void> | null; endedAt: number } = { inFlight: null, endedAt: 0 }

/** Starts a store run or joins the one in flight. Never rejects. */
export const storeRecordedPositions = (reason: string): Promise<void> =>
  (run.inFlight ??= storeRecords(reason).finally(() =>
    Object.assign(run, { inFlight: null, endedAt: Date.now() }),
  ))

/** Also stores what was recorded after the run in flight had read its records, as the place of a pause. */
export async function flushRecordedPositions(reason: string): Promise<void> {
  await run.inFlight
  await storeRecordedPositions(reason)
}

export function startRecordedPositionListeners(): void {
  onAction(
    isAnyOf(migrationsComplete, appForegrounded, audioPositionChanged, audioTrackChanged, isPlayingChanged),
    async (action, store) => {
      if (migrationsComplete.match(action) || appForegrounded.match(action)) {
        await correctTimes()
        await storeRecordedPositions(migrationsComplete.match(action) ? 'launch' : 'foreground')
      } else if (audioTrackChanged.match(action)) await storeRecordedPositions('trackChange')
      else if (isPlayingChanged.match(action)) {
        if (!action.payload.isPlaying) await flushRecordedPositions('pause')
      } else if (hasPassed(TICK_INTERVAL_MS, run.endedAt)) {
        await storeRecordedPositions('tick')
        const bookUuid = getListeningBookUuid(store.getState())
        if (bookUuid) store.dispatch(positionStored({ bookUuid }))
      }
    },
  )
}
