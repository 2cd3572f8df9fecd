import { createPositionEventState } from './settle-rules.ts'

/** The events of reader and player in this run, which decide when a place settles and whether it was only looked up. */
export const positionEvents = createPositionEventState()
