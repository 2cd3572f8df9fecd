import { delay } from 'es-toolkit/promise'

const TRANSIENT_RETRY_DELAYS_MS = [500, 1500]
const TRANSIENT_PHRASES = [
  'The network connection was lost',
  'A TLS error caused the secure connection to fail',
  'Software caused connection abort',
]

/** Whether the connection was dropped, which a second try usually mends. */
function isTransientNetworkError(error: unknown): boolean {
  const text = error instanceof Error ? error.message : String(error)
  return TRANSIENT_PHRASES.some((phrase) => text.includes(phrase))
}

type RetryOptions = {
  delaysMs?: readonly number[]
  wait?: (ms: number) => Promise<unknown>
  /** `retry` counts from 1. */
  onRetry?: (error: unknown, retry: number) => void
}

/** Only for requests that are safe to send twice. */
export async function retryTransientNetworkError<T>(
  operation: () => Promise<T>,
  { delaysMs = TRANSIENT_RETRY_DELAYS_MS, wait = delay, onRetry }: RetryOptions = {},
): Promise<T> {
  for (const [attempt, delayMs] of delaysMs.entries()) {
    try {
      return await operation()
    } catch (error) {
      if (!isTransientNetworkError(error)) throw error
      onRetry?.(error, attempt + 1)
      await wait(delayMs)
    }
  }
  return operation()
}
