import { bucketOf } from '#app/core/performance/labels.ts'
import type { ServerProvider } from '#app/database/schema.ts'
import { isRecord } from '#app/lib/json/is-record.ts'

/** Helpers for all reports, so that a failure is reported once and with coarse labels. */

const seenKeys = new Set<string>()
export function firstThisLaunch(key: string): boolean {
  if (seenKeys.has(key)) return false
  seenKeys.add(key)
  return true
}

const reported = new WeakSet()
/** Marks an error as reported, so that the next `catch` doesn't report it again. */
export function markReported(error: unknown): void {
  if (isRecord(error)) reported.add(error)
}
export const wasReported = (error: unknown): boolean => isRecord(error) && reported.has(error)

export const yesNo = (flag: boolean): 'y' | 'n' => (flag ? 'y' : 'n')

export function sizeBucket(bytes: unknown): string {
  if (typeof bytes !== 'number' || !Number.isFinite(bytes) || bytes < 0) return 'unknown'
  return bucketOf(
    bytes / 2 ** 20,
    [
      [100, '<100MB'],
      [500, '100-500MB'],
      [1024, '500MB-1GB'],
      [5120, '1-5GB'],
    ],
    '5GB+',
  )
}

const providerTags = new Map<string, string>(
  Object.entries({
    storyteller_manual: 'storyteller',
    opds_manual: 'opds',
    plex_manual: 'plex',
    bookorbit_manual: 'bookorbit',
    audiobookshelf_manual: 'abs',
    patreon_manual: 'patreon',
    lectern_cloud: 'cloud',
  } satisfies Record<ServerProvider, string>),
)

/** A book without a server is "local". */
export const providerTag = (provider: string | null | undefined): string =>
  provider ? (providerTags.get(provider) ?? 'unknown') : 'local'

export const sourceTypeTag = (providers: readonly (string | null | undefined)[]): string =>
  [...new Set(providers.flatMap((provider) => providerTags.get(provider ?? '') ?? []))]
    .toSorted()
    .join('+') || 'local'

/** Mutations that fail in ordinary use, or that report their own failures. */
export const UNREPORTED_ACTION_ENDPOINTS: ReadonlySet<string> = new Set([
  'syncAbsBooks',
  'syncPlexBooks',
  'syncPatreonCampaigns',
  'refreshOpdsLibraryIndex',
  'reindexOpdsLibrary',
  'reindexServerLibrary',
  'refreshBookMetadata',
  'queryPlexChapters',
  'enrichAuthorInfo',
  'refreshSeriesRecap',
  'testServerConnection',
  'checkServerConnectionsHealth',
  'signInToReadingProvider',
  'loginPatreon',
  'searchBookMatches',
  'matchBook',
])
