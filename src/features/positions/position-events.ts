import { createPositionEventState } from './settle-rules.ts'

/** The events of reader and player in this run, which decide when a place settles. */
export const positionEvents = createPositionEventState()
