import { QueryStatus } from '@reduxjs/toolkit/query'
import { sql } from 'kysely'
import { logger } from '#app/core/logger.ts'
import { db } from '#app/database/handles.ts'
import { onTableWrite } from '#app/database/read-cache.ts'
import { onAppState } from '#app/platform/app-state.ts'
import { buildNumber, version } from '#app/platform/build-facts.ts'
import { files } from '#app/platform/files.ts'
import { cacheDirectory } from '#app/platform/folders.ts'
import { unchanging } from './api/attempts.ts'
import { localApi } from './api/local-api.ts'
import { preferenceEndpoints } from './api/preferences.ts'
import { startAppListening } from './listening.ts'
import type { AppDispatch, RootState } from './store.ts'

/*
 * What the first screens show is kept in a file, so that they show it at once the next time. It may be outdated by
 * then: it's shown all the same, and read again behind it.
 */

/** How long a start waits for it. */
export const LAUNCH_CACHE_WAIT_MS = 300
const saveDelayMs = 4000
const offScreenDelayMs = 60_000
const mostCharacters = 3 << 20

const file = `${cacheDirectory}launch-cache-v1.json`
const build = `${version} (${buildNumber})`

type KeptEndpoint = {
  /** Whether a write to that table can change what it gives. */
  reads: (table: string) => boolean
  /** It also hangs on places in books, which other parts of the app write while nobody looks at it. */
  progressSensitive?: true
  /** Nobody sees it at the start, so its refresh waits until the start is over. */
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
const keptEndpoints: Record<string, KeptEndpoint> = {
  getHomeShelfSources: { reads: books, progressSensitive: true },
  listRecentlyEngagedBooks: { reads: books, progressSensitive: true, offScreen: true },
  listBooksInAnyList: { reads: books, progressSensitive: true },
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
type Saved = { v: 1; build: string; savedAt: number; entries: SavedResult[] }

/** The times of SQLite name no zone and mean UTC. */
function utcMs(time: string | null): number {
  const zoned = /(?:z|[+-]\d\d:?\d\d)$/i.test(time ?? '') ? time : `${time}Z`
  return Date.parse(zoned!.replace(' ', 'T')) || 0
}
/** When a place in a book or an audiobook last changed. */
export async function newestProgressChange(): Promise<number> {
  const { rows } = await sql<{ progress: number; audiobook: string | null }>`select
    max(coalesce((select changed_at from progress_stamp where id = 1), 0),
      coalesce((select max(timestamp) from position), 0)) as progress,
    (select max(updated_at) from audiobook) as audiobook`.execute(db)
  const { progress, audiobook } = rows[0]!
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

const keyOf = ({ endpointName, originalArgs }: { endpointName?: string; originalArgs?: unknown }) =>
  `${endpointName} ${JSON.stringify(originalArgs)}`
/** For the query cache a restored result is new. Here is when it was read, until it's read again. */
const restored = new Map<string, { restoredAt: number; fulfilledAt: number }>()

function readAgain(dispatch: AppDispatch, entries: readonly SavedResult[]): void {
  for (const { endpointName, originalArgs } of entries) {
    const endpoint = (localApi.endpoints as typeof preferenceEndpoints.endpoints)[
      endpointName as 'getGlobalPreferences'
    ]
    void dispatch(endpoint.initiate(originalArgs as undefined, { forceRefetch: true, subscribe: false }))
  }
}

/** Gives how many results are used. Never fails. */
export async function hydrateLaunchCache(dispatch: AppDispatch): Promise<number> {
  const start = Date.now()
  try {
    if (!(await files.exists(file))) return 0
    const saved = JSON.parse(await files.readText(file)) as Saved
    if (saved.v !== 1 || saved.build !== build) {
      await deleteSaved()
      return 0
    }
    const known = Object.fromEntries(
      Object.entries(keptEndpoints).filter(([name]) => name in localApi.endpoints),
    )
    const { use, now, later } = planHydrate(saved.entries, known, await newestProgressChange())
    // the screens have begun to read for themselves
    if (Date.now() - start > LAUNCH_CACHE_WAIT_MS) {
      logger.info('[launchCache] too late, not used')
      return 0
    }
    if (use.length) {
      const restoring = localApi.util.upsertQueryEntries(
        use.map(({ endpointName, originalArgs, data }) => ({
          endpointName,
          arg: originalArgs,
          value: unchanging(data),
        })) as never,
      )
      const restoredAt = (restoring as typeof restoring & { meta: { timestamp: number } }).meta.timestamp
      for (const entry of use) restored.set(keyOf(entry), { restoredAt, fulfilledAt: entry.fulfilledAt })
      dispatch(restoring)
      readAgain(dispatch, now)
      if (later.length) setTimeout(() => readAgain(dispatch, later), offScreenDelayMs)
    }
    logger.info(
      `[launchCache] used ${use.length} of ${saved.entries.length} saved results (${now.length} read again, ${later.length} after the launch) in ${Date.now() - start}ms`,
    )
    return use.length
  } catch (error) {
    logger.warn('[launchCache] not used', error)
    await deleteSaved()
    return 0
  }
}

/** When each table was last written, in the order of first writes. */
const writtenAt = new Map<string, number>()
/** A changed preference is put into the kept result, which isn't read again for it. */
let preferencesPatchedAt = 0
let deletedSinceSave = false
let saving = false
let started = false
let timer: ReturnType<typeof setTimeout> | undefined

async function deleteSaved(): Promise<void> {
  try {
    await files.deleteAsync(file, { idempotent: true })
  } catch (error) {
    logger.debug('[launchCache] delete failed', error)
  }
}

function resultsToSave(state: RootState): { entries: SavedResult[]; stale: string[] } {
  const stale: string[] = []
  const entries = Object.values(state[localApi.reducerPath].queries).flatMap((result): SavedResult[] => {
    const { endpointName = '', originalArgs, fulfilledTimeStamp } = result ?? {}
    const kept = Object.hasOwn(keptEndpoints, endpointName) && keptEndpoints[endpointName]
    if (!result || !kept || result.status !== QueryStatus.fulfilled || !fulfilledTimeStamp) return []
    const before = restored.get(keyOf(result))
    const fulfilledAt = before?.restoredAt === fulfilledTimeStamp ? before.fulfilledAt : fulfilledTimeStamp

    const current = Math.max(fulfilledAt, endpointName === 'getGlobalPreferences' ? preferencesPatchedAt : 0)
    const cause = [...writtenAt].find(([table, at]) => at >= current && kept.reads(table))
    if (cause) stale.push(`${endpointName} (${cause[0]})`)
    return [{ endpointName, originalArgs, data: result.data, fulfilledAt, ...(cause && { stale: true }) }]
  })
  return { entries, stale }
}

async function saveNow(getState: () => RootState): Promise<void> {
  if (saving) return
  saving = true
  try {
    const { entries, stale } = resultsToSave(getState())
    const savedAt = Date.now()
    const text = JSON.stringify({ v: 1, build, savedAt, entries } satisfies Saved)
    const size = `${Math.round(text.length / 1024)} KB`
    if (text.length > mostCharacters) {
      logger.warn(`[launchCache] not saved: ${size} is over the cap`)
      return await deleteSaved()
    }
    deletedSinceSave = false
    await files.writeText(file, text)
    // the file was on its way while its last version was deleted
    if (deletedSinceSave) return await deleteSaved()
    const again = stale.length ? `; stale, read again next launch: ${stale.join(', ')}` : ''
    logger.debug(`[launchCache] saved ${entries.length} results, ${size}${again}`)
  } catch (error) {
    logger.warn('[launchCache] save failed', error)
  } finally {
    saving = false
  }
}

/** Only a new address of a server changes what is known of its books, such as where their covers lie. */
const tableOf = (table: string, statement: string) =>
  table === 'server' && /^\s*update\b/i.test(statement) && !statement.includes('"base_url"')
    ? 'server_meta'
    : table

export function startLaunchCacheSaving(getState: () => RootState): void {
  if (started) return
  started = true
  const saveSoon = () => {
    clearTimeout(timer)
    timer = setTimeout(() => void saveNow(getState), saveDelayMs)
  }
  onTableWrite((written, statement) => {
    const table = tableOf(written, statement)
    if (!Object.values(keptEndpoints).some(({ reads }) => reads(table))) return
    writtenAt.set(table, Date.now())
    // should the app end now, an outdated file would pass for a current one
    if (!deletedSinceSave) void deleteSaved()
    deletedSinceSave = true
    saveSoon()
  })
  startAppListening({
    matcher: preferenceEndpoints.endpoints.updateGlobalPreference.matchFulfilled,
    effect() {
      preferencesPatchedAt = Date.now()
      saveSoon()
    },
  })
  const fulfilled = `${localApi.reducerPath}/executeQuery/fulfilled`
  startAppListening({
    predicate: ({ type, meta }: { type: string; meta?: { arg?: { endpointName?: string } } }) =>
      type === fulfilled && Object.hasOwn(keptEndpoints, meta?.arg?.endpointName ?? ''),
    effect: saveSoon,
  })
  onAppState((state) => {
    if (state !== 'background') return
    clearTimeout(timer)
    void saveNow(getState)
  })
}
