import type { QueryReturnValue } from '@reduxjs/toolkit/query'
import { rawDb } from '#app/database/handles.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import type { EndpointError, TagType } from './local-api.ts'
import { noticeUnsaved } from './unsaved-notice.ts'

type Answer<T> = QueryReturnValue<T, EndpointError, undefined>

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
    return { error: { error: syncErrorMessage(error) } }
  }
}

/** For work without a result. */
export const attemptWrite = (work: () => Promise<unknown>): Promise<Answer<null>> =>
  attempt(async () => {
    await work()
    return null
  })

type Work = (args: any) => Promise<unknown>
type ArgsOf<W extends Work> = [] extends Parameters<W> ? void : Parameters<W>[0]

/** An endpoint that answers with the result of its work. */
export const works = <W extends Work>(work: W) => ({
  queryFn: (args: ArgsOf<W>) => attempt(() => work(args) as Promise<Awaited<ReturnType<W>>>),
})

/** An endpoint without a result. */
export const writes = <W extends Work>(write: W) => ({
  queryFn: (args: ArgsOf<W>) => attemptWrite(() => write(args)),
})

/** A query that reads again after each change of the tagged subjects. */
export const reads = <W extends Work>(read: W, ...providesTags: TagType[]) => ({
  ...works(read),
  providesTags,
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
      return { error: { error: syncErrorMessage(second ?? first) } }
    }
  }
}
