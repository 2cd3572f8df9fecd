import { delay } from 'es-toolkit/promise'
import { recordOf } from '#app/lib/json/loose-json.ts'

const TRANSIENT_RETRY_DELAYS_MS = [500, 1500]
/** The codes of a dropped connection, which a second try usually mends. */
export const CONNECTION_DROPPED = /^(ECONNRESET|EPIPE|ECONNABORTED|UND_ERR_SOCKET|HPE_|EPROTO|ERR_SSL)/

function isTransientNetworkError(error: unknown): boolean {
  const { code, cause } = recordOf(error)
  return CONNECTION_DROPPED.test(String(code)) || (!!cause && isTransientNetworkError(cause))
}

type RetryOptions = {
  delaysMs?: readonly number[]
  /** `retry` counts from 1. */
  onRetry?: (error: unknown, retry: number) => void
}

/** Only for requests that are safe to send twice. */
export async function retryTransientNetworkError<T>(
  operation: () => Promise<T>,
  { delaysMs = TRANSIENT_RETRY_DELAYS_MS, onRetry }: RetryOptions = {},
): Promise<T> {
  for (const [attempt, delayMs] of delaysMs.entries()) {
    try {
      return await operation()
    } catch (error) {
      if (!isTransientNetworkError(error)) throw error
      onRetry?.(error, attempt + 1)
      await delay(delayMs)
    }
  }
  return operation()
}
