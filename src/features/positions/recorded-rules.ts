import { isBackwardRegression } from '#app/database/shelves/completion.ts'

/* Recorded places, and the row that the reader view writes too. */

const MOVE_BACK_TOLERANCE = 0.001

export type RecordedPosition = {
  bookUuid: string
  /** JSON text. */
  locator: string
  timestamp: number
  totalProgression: number | null
  settledLocator?: string
  settledAt?: number
  /** The listener chose it, also if that was back. */
  rewound?: boolean
}
type PlannedWrite = { locator: string; timestamp: number; settle: boolean }

export function planRecordedPositionWrites(
  row: { timestamp: number; totalProgression: number | null } | null | undefined,
  { locator, timestamp, totalProgression, settledLocator, settledAt, rewound }: RecordedPosition,
  now = Date.now(),
): PlannedWrite[] {
  // A row from the future was written before the clock was set right
  if (row && row.timestamp >= timestamp && row.timestamp <= now) return []
  if (!rewound && isBackwardRegression(row?.totalProgression, totalProgression, MOVE_BACK_TOLERANCE))
    return []
  const live = { locator, timestamp, settle: false }
  if (!settledLocator || settledAt === undefined) return [live]
  const settled = { locator: settledLocator, timestamp: settledAt, settle: true }
  return settledAt >= timestamp ? [settled] : [settled, live]
}
