import { recordOf } from '#app/lib/json/loose-json.ts'
import type { TrailData, TrailKind } from './trail-fields.ts'

/** Counts how often features are used, under names that can't identify a person, a book or a server. */

export const USAGE_METRIC = 'app.usage'
const USAGE_ATTRIBUTES = ['area', 'name', 'screen', 'detail']
const USAGE_WINDOW_MS = 300_000
const USAGE_MAX_KEYS = 200
const USAGE_OTHER = '(other)'
const OVERFLOW = '(overflow)'

export type UsageArea =
  | 'button'
  | 'screen'
  | 'action'
  | 'setting'
  | 'settings_search'
  | 'settings_result'
  | 'reading'
export type UsageCounter = { area: UsageArea; name: string; screen?: string; detail?: string; n: number }

const generalName = /^[a-z][\w.:*-]{0,79}$/i
const screenName = /^[a-z/(][\w[\]/+.()-]{0,79}$/i
const searchLabel = /^[a-z][a-z '&-]{0,29}$/
const detailName = /^[a-z][a-z0-9_-]{0,31}$/
const idLike = /\d{3}|[0-9a-f]{12}|\d+\.\d+\.\d+/i
const namePatterns: Partial<Record<UsageArea, RegExp>> = { settings_search: searchLabel, screen: screenName }

const passing = (text: unknown, pattern: RegExp) =>
  typeof text === 'string' && pattern.test(text) && !idLike.test(text) ? text : undefined

type UsageSender = (counters: UsageCounter[]) => void
const usage: {
  sender?: UsageSender
  counters: Map<string, UsageCounter>
  timer?: ReturnType<typeof setTimeout>
} = {
  counters: new Map(),
}

/** Without a sender, pending counts are dropped and later ones ignored. */
export function installUsageSender(sender: UsageSender | undefined): void {
  usage.sender = sender
  if (!sender) flushUsage()
}

export function countUsage(
  area: UsageArea,
  givenName: string,
  options: { screen?: string; detail?: unknown } = {},
): void {
  if (!usage.sender) return
  const { counters } = usage
  const name = passing(givenName, namePatterns[area] ?? generalName) ?? USAGE_OTHER
  const screen = passing(options.screen, screenName)
  const detail = passing(options.detail, detailName)
  const ownKey = [area, name, screen, detail].join('|')
  const fits = counters.has(ownKey) || counters.size < USAGE_MAX_KEYS
  const key = fits ? ownKey : OVERFLOW
  const counter =
    counters.get(key) ??
    (fits
      ? { area, name, ...(screen && { screen }), ...(detail && { detail }), n: 0 }
      : { area, name: OVERFLOW, n: 0 })
  counter.n++
  counters.set(key, counter)
  usage.timer ??= setTimeout(flushUsage, USAGE_WINDOW_MS)
}

export function flushUsage(): void {
  clearTimeout(usage.timer)
  usage.timer = undefined
  const batch = [...usage.counters.values()]
  usage.counters.clear()
  try {
    if (batch.length) usage.sender?.(batch)
  } catch {
    // The batch is lost
  }
}

export const usageAttributes = ({ area, name, screen, detail }: UsageCounter): Record<string, string> => ({
  area,
  name,
  ...(screen && { screen }),
  ...(detail && { detail }),
})

/** Drops every other metric, and the attributes that the client adds about the user and the device. */
export function scrubUsageMetric<Metric extends { name: string; attributes?: Record<string, unknown> }>(
  metric: Metric,
): Metric | null {
  if (metric.name !== USAGE_METRIC) return null
  if (!metric.attributes) return metric
  const allowed = Object.entries(metric.attributes).filter(
    ([key]) => USAGE_ATTRIBUTES.includes(key) || key.startsWith('sentry.'),
  )
  return { ...metric, attributes: Object.fromEntries(allowed) }
}

const USAGE_ACTION_KINDS = new Set<TrailKind>([
  'deeplink',
  'open',
  'close',
  'queue',
  'play',
  'pause',
  'seek',
  'skip',
  'download.request',
  'download.cancel',
  'delete',
  'link',
  'link.prefer',
  'unlink',
  'list.add',
  'list.remove',
  'status',
])

export function countTrailUsage(kind: TrailKind, data: TrailData): void {
  if (data.origin === 'auto') return
  if (kind === 'nav' && data.route) countUsage('screen', String(data.route))
  else if (kind === 'setting' && data.key) countUsage('setting', String(data.key))
  else if (kind === 'setting.book' && data.key) countUsage('setting', String(data.key), { detail: 'book' })
  else if (USAGE_ACTION_KINDS.has(kind))
    countUsage('action', kind, { detail: data.format ?? data.source ?? data.surface ?? data.reason })
}

const countedActions = new Map<string, [UsageArea, string]>([
  ['bookmarkPressed', ['reading', 'bookmark.jump']],
  ['navitemPressed', ['reading', 'contents.jump']],
  ['readaloudCreateRequested', ['action', 'readaloud.create']],
  ['ttsGenerationRequested', ['action', 'narration.generate']],
])
const countedMutations = new Map<unknown, string>([
  ['createBookmark', 'bookmark.add'],
  ['deleteBookmarks', 'bookmark.remove'],
  ['createHighlight', 'highlight.add'],
  ['updateHighlight', 'highlight.recolor'],
  ['deleteHighlight', 'highlight.remove'],
])
const highlightColors = ['yellow', 'red', 'green', 'blue', 'magenta']

export function countReadingAction({ type, meta }: { type: string; meta?: unknown }): void {
  if (!usage.sender) return
  const counted = countedActions.get(type)
  if (counted) return countUsage(...counted)
  if (!/^(localApi|serverApi)\/executeMutation\/fulfilled$/.test(type)) return
  const { endpointName, originalArgs } = recordOf(recordOf(meta).arg)
  const name = countedMutations.get(endpointName)
  if (name)
    countUsage('reading', name, {
      detail: highlightColors.find((color) => color === recordOf(originalArgs).color),
    })
}

/** Returns null for an empty query. */
function settingsSearchLabel(query: string): string | null {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  if (!words.length) return null
  const label = words.join(' ')
  return words.length <= 4 && searchLabel.test(label) ? label : USAGE_OTHER
}

/** A search counts once it has stood still this long, so that typing isn't counted letter by letter. */
const SETTLE_MS = 2000
let pendingSearch: { label: string; results: number; timer: ReturnType<typeof setTimeout> } | undefined

export function noteSettingsQuery(query: string, results: number): void {
  const label = settingsSearchLabel(query)
  if (label === null) return settleSettingsSearch()
  if (pendingSearch?.label === label && pendingSearch.results === results) return
  clearTimeout(pendingSearch?.timer)
  pendingSearch = { label, results, timer: setTimeout(settleSettingsSearch, SETTLE_MS) }
}

export function settleSettingsSearch(): void {
  if (!pendingSearch) return
  const { label, results, timer } = pendingSearch
  pendingSearch = undefined
  clearTimeout(timer)
  countUsage('settings_search', label, { detail: results > 0 ? 'results' : 'no_results' })
}

export function noteSettingsResultOpened(id: string): void {
  settleSettingsSearch()
  countUsage('settings_result', id)
}
