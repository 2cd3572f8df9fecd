/** The allow-list of what trail steps and clean-up outcomes may carry off the device. */

export type TrailKind =
  | 'nav'
  | 'deeplink'
  | 'app'
  | 'open'
  | 'open.fail'
  | 'close'
  | 'queue'
  | 'play'
  | 'pause'
  | 'playhere.fail'
  | 'locate.fallback'
  | 'seek'
  | 'skip'
  | 'playback.issue'
  | 'sleep.expired'
  | `download.${'request' | 'start' | 'stage' | 'end' | 'cancel'}`
  | 'delete'
  | 'delete.fail'
  | 'link'
  | 'link.fail'
  | 'link.prefer'
  | 'unlink'
  | 'list.add'
  | 'list.remove'
  | 'status'
  | `sync.${'start' | 'finish' | 'fail'}`
  | 'setting'
  | 'setting.book'
  | 'memory.warning'

/** In the order that a download passes them. */
const DOWNLOAD_STAGES = [
  'fetching',
  'fetched',
  'unpacking',
  'unpacked',
  'opening',
  'manifest',
  'clips',
  'positions',
  'cover',
  'saved',
] as const
const SOURCE_KINDS = [
  'storyteller',
  'plex',
  'abs',
  'opds',
  'patreon',
  'royalroad',
  'local',
  'unknown',
] as const

type Test = (value: unknown) => boolean
const matches =
  (pattern: RegExp): Test =>
  (value) =>
    typeof value === 'string' && pattern.test(value)
const oneOf =
  (...allowed: unknown[]): Test =>
  (value) =>
    allowed.includes(value)
const isCount = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0
const isAnonId = matches(/^b[0-9a-z]{6}$/)

const REPRO_TRAIL_FIELDS = new Map<string, Test>(
  Object.entries({
    book: isAnonId,
    books: matches(/^b[0-9a-z]{6}(,b[0-9a-z]{6}){0,9}$/),
    author: isAnonId,
    format: oneOf('ebook', 'audiobook', 'readaloud', 'podcast', 'unknown'),
    surface: oneOf('read', 'listen'),
    source: oneOf(...SOURCE_KINDS),
    origin: oneOf('auto', 'manual'),
    outcome: oneOf('done', 'failed', 'cancelled', 'deferred', 'skipped'),
    via: oneOf('stream', 'downloaded'),
    stage: oneOf(...DOWNLOAD_STAGES),
    state: oneOf('foreground', 'background'),
    route: matches(/^[\w[\]/+.-]{1,80}$/),
    key: matches(/^[a-z][\w.]{0,47}$/i),
    reason: matches(/^[a-z][a-z0-9_-]{0,31}$/),
    n: isCount,
  }),
)

export type TrailData = Record<string, string | number>

export function sanitizeTrailData(data?: Record<string, unknown> | null): TrailData {
  const kept: TrailData = {}
  for (const [key, value] of Object.entries(data ?? {}))
    if ((typeof value === 'string' || typeof value === 'number') && REPRO_TRAIL_FIELDS.get(key)?.(value))
      kept[key] = value
  return kept
}

const CLEANUP_COUNT_FIELDS = [
  'demoted',
  'incomplete',
  'deletedBooks',
  'carriedPositions',
  'droppedPositions',
  'retainedPositions',
  'removedOrphans',
] as const

const cleanupWords = {
  trigger: ['settings', 'after-sync', 'delete-download', 'manual', 'unknown'],
  scope: ['scoped', 'unscoped'],
  phase: ['load', 'measure', 'plan', 'transaction', 'files', 'refresh', 'complete'],
  outcome: ['completed', 'noop', 'failed', 'committed'],
}
const MAX_COUNT = 100_000
const cleanupCaps: [field: string, cap: number][] = [
  ['elapsedMs', 86_400_000],
  ['committed', 1],
  ['measured', MAX_COUNT],
  ...CLEANUP_COUNT_FIELDS.flatMap((field): [string, number][] => [
    [`planned_${field}`, MAX_COUNT],
    [`applied_${field}`, MAX_COUNT],
  ]),
]

export function sanitizeCleanupData(data?: Record<string, unknown> | null): TrailData {
  const kept: TrailData = {}
  for (const [field, words] of Object.entries(cleanupWords)) {
    const value = data?.[field]
    if (typeof value === 'string' && words.includes(value)) kept[field] = value
  }
  for (const [field, cap] of cleanupCaps) {
    const value = data?.[field]
    if (isCount(value)) kept[field] = Math.min(Math.floor(value), cap)
  }
  return kept
}
