import { markReported, wasReported } from '#app/core/performance/marks.ts'

type Receiver = (error: unknown, extra: Record<string, unknown>) => void
let receiver: Receiver | undefined

/** Whoever sends crash reports says so here. */
export const sendExceptionsTo = (to: Receiver | undefined): void => void (receiver = to)

/** For a failure that nobody expected. The same error is reported once, however many places catch it. */
export function reportException(error: unknown, extra: Record<string, unknown> = {}): void {
  if (wasReported(error)) return
  markReported(error)
  receiver?.(error, extra)
}
