import { rawDb } from '#app/database/handles.ts'
import type { EndpointError } from './local-api.ts'

type Answer<T> = { data: T; error?: undefined } | { error: EndpointError; data?: undefined }

/**
 * What the cache takes in is never changed. It would walk through all of it to make sure, ten milliseconds for a shelf
 * of a thousand books, unless it is told so.
 */
export const freezeResult = <T>(data: T): T => Object.freeze(data) as T

/** What an endpoint answers: what the work gave, or why it failed. Never fails itself. */
export async function attempt<T>(work: () => Promise<T>): Promise<Answer<T>> {
  try {
    return { data: freezeResult(await work()) }
  } catch (error) {
    return { error: { error: error instanceof Error ? error.message : String(error) } }
  }
}

/** For work that has nothing to answer but that it is done. */
export const attemptWrite = (work: () => Promise<unknown>): Promise<Answer<null>> =>
  attempt(async () => {
    await work()
    return null
  })

/** Does the work once more when it failed, with what memory the database can spare. */
export async function queryWithSqliteRetry<T>(work: () => Promise<T>): Promise<Answer<T>> {
  try {
    return { data: freezeResult(await work()) }
  } catch (first) {
    try {
      await rawDb.execute('PRAGMA shrink_memory')
      return { data: freezeResult(await work()) }
    } catch (second) {
      return { error: { error: String(second ?? first) } }
    }
  }
}
