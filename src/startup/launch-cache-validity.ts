import { isAnyOf } from '@reduxjs/toolkit'
import { sql } from 'kysely'
import { onTableWrite } from '#app/database/connection/read-cache.ts'
import { db } from '#app/database/handles.ts'
import { onAction } from '#app/store/listening.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import { dependsOn } from '#app/store/written-tables.ts'

/*
 * The results that the first screens need, which the next start shows again, and how to tell whether they are out of
 * date.
 */

type KeptEndpoint = {
  /** Whether a write to that table can change the result. */
  reads: (table: string) => boolean
  /** The result also depends on reading positions, which are written while its screen isn't shown. */
  progressSensitive?: true
  /** Not visible at the start, so it is read again once the start is over. */
  offScreen?: true
}
/** Not by places, as the results would be saved again at each page that is read: see `progressSensitive`. */
const books = (table: string) => table !== 'position' && dependsOn('Library', table)
const oneOf =
  (...tables: string[]) =>
  (table: string) =>
    tables.includes(table)
export const keptEndpoints: Record<string, KeptEndpoint> = {
  getHomeShelfSources: { reads: books, progressSensitive: true },
  getHomeSeriesShelves: { reads: books, progressSensitive: true },
  listRecentlyEngagedBooks: { reads: books, progressSensitive: true, offScreen: true },
  getHomeListShelves: { reads: books, progressSensitive: true },
  listLibrarySnapshotBooks: { reads: books, progressSensitive: true, offScreen: true },
  getWidgetLists: { reads: books, progressSensitive: true, offScreen: true },
  getLibraryBookCount: { reads: books },
  listLibraryServerUuids: { reads: books },
  listLists: { reads: oneOf('list', 'book_to_list') },
  listServers: { reads: oneOf('server', 'server_meta') },
  listPlexResources: { reads: oneOf('plex_resource') },
  getGlobalPreferences: { reads: oneOf('preferences') },
  listStatuses: { reads: oneOf('status') },
  listReadingAccounts: { reads: oneOf('reading_account') },
}
type Kept = Readonly<Record<string, KeptEndpoint>>

export type SavedResult = {
  endpointName: string
  originalArgs?: unknown
  data: unknown
  fulfilledAt: number
  /** The tables that it was read from have changed since. */
  stale?: true
}
/** For the table `server`, only a new address can change what is known of its books, such as their covers. */
const tableOf = (table: string, statement: string) =>
  table === 'server' && /^\s*update\b/i.test(statement) && !statement.includes('"base_url"')
    ? 'server_meta'
    : table

/** When each table was last written in this run, in the order of first writes. */
const writtenAt = new Map<string, number>()
/** The table that was written after a result was read, if any. */
export const writtenSince = (endpointName: string, readAt: number): string | undefined =>
  [...writtenAt].find(([table, at]) => at >= readAt && keptEndpoints[endpointName]!.reads(table))?.[0]

let changeListener: (() => void) | undefined
/** Calls the listener after every write that makes saved results out of date; at once if there were any before. */
export function onKeptTableWrite(listener: () => void): void {
  changeListener = listener
  if (writtenAt.size) listener()
}

/** Changes of preferences are also made in the saved result, so that their writes don't make it out of date. */
let preferencesChanging = 0
const { updateGlobalPreference } = preferenceEndpoints.endpoints

export function startLaunchCacheListeners(): void {
  onAction(updateGlobalPreference.matchPending, () => {
    preferencesChanging++
  })
  onAction(isAnyOf(updateGlobalPreference.matchFulfilled, updateGlobalPreference.matchRejected), () => {
    preferencesChanging--
  })

  // Started early: writes before the saved results are loaded count too
  onTableWrite((written, statement) => {
    const table = tableOf(written, statement)
    if (!Object.values(keptEndpoints).some(({ reads }) => reads(table))) return
    const shownAlready = table === 'preferences' && preferencesChanging > 0 && changeListener
    if (!shownAlready) writtenAt.set(table, Date.now())
    changeListener?.()
  })
}

/** The times of SQLite name no zone and mean UTC. */
function utcMs(time: string | null): number {
  const zoned = /(?:z|[+-]\d\d:?\d\d)$/i.test(time ?? '') ? time : `${time}Z`
  return Date.parse(zoned!.replace(' ', 'T')) || 0
}
/** When a place in a book or an audiobook last changed. */
export async function newestProgressChange(): Promise<number> {
  const { progress, audiobook } = await db
    .selectNoFrom([
      sql<number>`max(coalesce((select changed_at from progress_stamp where id = 1), 0),
        coalesce((select max(timestamp) from position), 0))`.as('progress'),
      sql<string | null>`(select max(updated_at) from audiobook)`.as('audiobook'),
    ])
    .executeTakeFirstOrThrow()
  return Math.max(progress, utcMs(audiobook))
}

export function planHydrate(entries: readonly SavedResult[], kept: Kept, newest: number) {
  const use = entries.filter(({ endpointName }) => Object.hasOwn(kept, endpointName))
  const outdated = use.filter(
    ({ endpointName, fulfilledAt, stale }) =>
      !stale && kept[endpointName]!.progressSensitive && newest > fulfilledAt,
  )
  const later = outdated.filter(({ endpointName }) => kept[endpointName]!.offScreen)
  const now = use.filter((entry) => entry.stale || (outdated.includes(entry) && !later.includes(entry)))
  return { use, now, later }
}
