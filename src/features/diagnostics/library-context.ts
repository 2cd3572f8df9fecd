import { logger } from '#app/core/logging/logger.ts'
import {
  downloadedBucket,
  libraryScaleBucket,
  serverCountsByKind,
  smallCount,
} from '#app/core/performance/labels.ts'
import { type LibraryContext, reportLibraryContext } from '#app/core/performance/library-reports.ts'
import { hasPerfSink, libraryContextAllowed } from '#app/core/performance/reporter.ts'
import { diagnostics } from '#app/core/reporting/policy.ts'
import { providerTag, sourceTypeTag } from '#app/core/reporting/report-helpers.ts'
import { getLibraryBookCount } from '#app/database/entries/library-index.ts'
import { recordOf } from '#app/lib/json/loose-json.ts'
import { keyValues } from '#app/platform/storage/key-value.ts'
import { buildChannel } from './crash-reporting.ts'

/** Stores the approximate size of the library, for the performance reports of test builds. */

const STORAGE_KEY = 'perf.libraryContext'
/** The library is counted after this time, so that it doesn't slow down the launch. */
const QUIET_START_MS = 75_000
const COUNT_GAP_MS = 60_000

const library: {
  loadedAt: number
  countedAt: number
  timer?: ReturnType<typeof setTimeout>
  sizes?: Pick<LibraryContext, 'libraryScale' | 'downloaded'>
  providers?: string[]
} = { loadedAt: Date.now(), countedAt: 0 }

const isWanted = () => hasPerfSink() && libraryContextAllowed(diagnostics, buildChannel())

function isLibraryContext(value: unknown): value is LibraryContext {
  const { libraryScale, downloaded, sourceType, serverCount, serversByKind } = recordOf(value)
  return (
    [libraryScale, downloaded, sourceType, serverCount].every((field) => typeof field === 'string') &&
    serversByKind instanceof Object
  )
}

/** Restores the sizes of the last run, for reports in the first minutes. */
export async function restoreLibraryContext(): Promise<void> {
  if (!isWanted()) return
  try {
    const stored: unknown = JSON.parse((await keyValues.get(STORAGE_KEY)) ?? 'null')
    if (isLibraryContext(stored) && !library.sizes) reportLibraryContext(stored)
  } catch {
    // The next count stores it again
  }
}

function publish(): void {
  const { sizes, providers } = library
  if (!sizes || !providers) return
  const context = {
    ...sizes,
    sourceType: sourceTypeTag(providers),
    serverCount: smallCount(providers.length),
    serversByKind: serverCountsByKind(providers.map(providerTag)),
  }
  reportLibraryContext(context)
  keyValues.set(STORAGE_KEY, JSON.stringify(context)).catch(() => {})
}

async function count(): Promise<void> {
  library.countedAt = Date.now()
  try {
    const [all, downloaded] = await Promise.all([
      getLibraryBookCount(),
      getLibraryBookCount({ download: 'downloaded' }),
    ])
    library.sizes = { libraryScale: libraryScaleBucket(all), downloaded: downloadedBucket(downloaded) }
    publish()
  } catch (error) {
    logger.debug('[sentryScale] library count unavailable', error)
  }
}

export function refreshLibraryContext(force = false): void {
  if (!isWanted()) return
  const quietMs = library.loadedAt + QUIET_START_MS - Date.now()
  if (quietMs > 0) library.timer ??= setTimeout(() => void count(), quietMs)
  else if (force || Date.now() - library.countedAt >= COUNT_GAP_MS) void count()
}

export function noteServerProviders(providers: string[]): void {
  library.providers = providers
  publish()
  refreshLibraryContext(true)
}
