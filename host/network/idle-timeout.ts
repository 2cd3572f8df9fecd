const idleTimeoutMs = 20_000

/**
 * Ends a connection on which nothing arrives for too long: some servers never close it, and after a computer has slept,
 * its connections are dead.
 */
export async function withIdleTimeout<T>(work: Promise<T>, connection: AbortController): Promise<T> {
  const timer = setTimeout(
    () => connection.abort(Object.assign(new Error('The server is silent'), { code: 'ETIMEDOUT' })),
    idleTimeoutMs,
  )
  return work.finally(() => clearTimeout(timer))
}
/** Limits the wait for each chunk, not for the whole transfer. Ends the connection when the reader stops. */
export async function* chunksWithIdleTimeout(body: AsyncIterable<Buffer>, connection: AbortController) {
  const parts = body[Symbol.asyncIterator]()
  try {
    for (;;) {
      const { done, value } = await withIdleTimeout(parts.next(), connection)
      if (done) return
      yield value
    }
  } finally {
    connection.abort()
  }
}
