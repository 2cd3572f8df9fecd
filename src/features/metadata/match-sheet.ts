import type { HardcoverMatchResult } from '#app/services/hardcover/matcher.ts'

// Lets a fill open the match screen with an outcome it already has, and go on when that screen closes.

const waiters = new Map<string, (() => void)[]>()
const outcomes = new Map<string, HardcoverMatchResult>()

export const whenMatchSheetCloses = (bookUuid: string): Promise<void> =>
  new Promise((resolve) => waiters.set(bookUuid, [...(waiters.get(bookUuid) ?? []), resolve]))

export function matchSheetClosed(bookUuid: string): void {
  outcomes.delete(bookUuid)
  for (const resolve of waiters.get(bookUuid) ?? []) resolve()
  waiters.delete(bookUuid)
}

export const handMatchOutcomeToSheet = (bookUuid: string, outcome: HardcoverMatchResult): void =>
  void outcomes.set(bookUuid, outcome)
export const handedMatchOutcome = (bookUuid: string): HardcoverMatchResult | null =>
  outcomes.get(bookUuid) ?? null
