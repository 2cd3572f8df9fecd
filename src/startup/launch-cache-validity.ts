import { isAnyOf } from '@reduxjs/toolkit'
import { sql } from 'kysely'
import { db } from '#app/database/handles.ts'
import { onTableWrite } from '#app/database/connection/read-cache.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import { startAppListening } from '#app/store/listening.ts'

/* What the first screens show, which the next start shows again, and how one knows that it is outdated by then. */

type KeptEndpoint = {
  /** Whether a write to that table can change what it gives. */
  reads: (table: string) => boolean
  /** The result also depends on reading positions, which are written while its screen isn't shown. */
  progressSensitive?: true
  /** Not visible at the start, so its refresh waits until the start is over. */
  offScreen?: true
}
const withBooks = new Set(
  'audiobook ebook readaloud list status creator series tag server podcast royal_road_fiction patreon_membership'.split(
    ' ',
  ),
)
const books = (table: string) => table.startsWith('book') || withBooks.has(table)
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
  /** What it was read from has changed since. */
  stale?: true
}
/** Only a new address of a server changes what is known of its books, such as where their covers lie. */
const tableOf = (table: string, statement: string) =>
  table === 'server' && /^\s*update\b/i.test(statement) && !statement.includes('"base_url"')
    ? 'server_meta'
    : table

/** When each table was last written in this run, in the order of first writes. */
const writtenAt = new Map<string, number>()
/** The table that makes a result of that time outdated, if any does. */
export const writtenSince = (endpointName: string, readAt: number): string | undefined =>
  [...writtenAt].find(([table, at]) => at >= readAt && keptEndpoints[endpointName]!.reads(table))?.[0]

let changeListener: (() => void) | undefined
/** Hears of every write that kept results hang on; at once, if there were any before. */
export function onKeptTableWrite(listener: () => void): void {
  changeListener = listener
  if (writtenAt.size) listener()
}

/** What the reader changes is put into the kept preferences at once, so that its write doesn't outdate them. */
let preferencesChanging = 0
const { updateGlobalPreference } = preferenceEndpoints.endpoints

export function startLaunchCacheListeners(): void {
  startAppListening({
    matcher: updateGlobalPreference.matchPending,
    effect() {
      preferencesChanging++
    },
  })
  startAppListening({
    matcher: isAnyOf(updateGlobalPreference.matchFulfilled, updateGlobalPreference.matchRejected),
    effect() {
      preferencesChanging--
    },
  })

  // from the start on, since what is written before the saved results are back outdates these too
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
