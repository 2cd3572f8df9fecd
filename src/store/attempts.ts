import { rawDb } from '#app/database/handles.ts'
import type { EndpointError } from './local-api.ts'
import { noticeUnsaved } from './unsaved-notice.ts'

type Answer<T> = { data: T; error?: undefined } | { error: EndpointError; data?: undefined }

/**
 * Freezes a result for the cache. Otherwise the cache would freeze all of it recursively: ten milliseconds for a shelf
 * of a thousand books.
 */
export const freezeResult = <T>(data: T): T => Object.freeze(data) as T

/** Runs an endpoint's work, and returns its result or its error. Never fails itself. */
export async function attempt<T>(work: () => Promise<T>): Promise<Answer<T>> {
  try {
    return { data: freezeResult(await work()) }
  } catch (error) {
    // Most buttons and switches show nothing when their change fails
    noticeUnsaved(error)
    return { error: { error: error instanceof Error ? error.message : String(error) } }
  }
}

/** For work without a result. */
export const attemptWrite = (work: () => Promise<unknown>): Promise<Answer<null>> =>
  attempt(async () => {
    await work()
    return null
  })

/** Tries the work a second time when it failed, after the database has freed memory. */
export async function queryWithSqliteRetry<T>(work: () => Promise<T>): Promise<Answer<T>> {
  try {
    return { data: freezeResult(await work()) }
  } catch (first) {
    try {
      await rawDb.execute('PRAGMA shrink_memory')
      return { data: freezeResult(await work()) }
    } catch (second) {
      noticeUnsaved(second)
      return { error: { error: String(second ?? first) } }
    }
  }
}
